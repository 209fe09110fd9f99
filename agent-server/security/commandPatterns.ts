export interface Finding {
  /** From 0 to 1: how sure it is that the user should look. */
  score: number;
  reason: string;
}

const download = /\b(curl|wget|iwr|irm|invoke-(webrequest|restmethod)|aria2c)\b/;
const downloadToFile =
  /\b(wget|aria2c|start-bitstransfer)\b|\bcurl\b[^\n|;&]{0,500}(\s-[a-z]{0,8}o|\s--output|>)|-outfile\b|-urlcache\b/;
/** A program that runs its input; Python and the like do so only without a script of their own. */
const intoInterpreter =
  /\| ?((sudo|doas|env|exec|-\S{1,30}|\w{1,40}=\S{0,200}) ){0,8}(\S{0,40}\/)?((ba|z|da|k|fi)?sh\b(?![.-])|iex\b|invoke-expression\b|(python[\d.]{0,5}|perl|ruby|node|php|pwsh|powershell)( -( |$)| ?($|[\n;&|)])))/;
const runsFile =
  /[;&\n] ?(sudo )?((ba|z)?sh |source |\.\/|\/tmp\/|chmod (\w{0,3}\+x|0?7\d\d)|start(-process)? )/;
const keyFile =
  /\.ssh\/?id_|\.aws\/?credentials|\/etc\/shadow|\.gnupg|\.netrc|secrets\.yaml|\.env\b/;
const sender = /\b(curl|wget|nc|ncat|scp|iwr|irm|invoke-(webrequest|restmethod))\b/;
const removesTree = String.raw`\brm (-[\w-]{1,30} ){0,4}(-[a-z]{0,5}r[a-z]{0,5}|--recursive) (-[\w-]{1,30} ){0,4}`;

/** PowerShell takes the start of a parameter's name for all of it. */
const abbreviated = (name: string) =>
  Array.from(name, (_letter, index) => name.slice(0, index + 1)).join('|');

const sameStatement = String.raw`[^\n;|&]{0,300}`;
const recurse = String.raw`-(?:${abbreviated('recurse')})\b`;
/** How PowerShell and cmd remove a folder with all that lies in it. */
const removesWindowsTree =
  String.raw`\b(?:(?:remove-item|ri|rm|rmdir|rd|del|erase)(?=${sameStatement} ${recurse})|` +
  String.raw`(?:rmdir|rd|del|erase)(?=(?:${sameStatement} )?(?:/[a-z])*/s\b))`;
const variables = 'userprofile|homedrive|systemdrive|systemroot|windir|programfiles';
const systemFolder = String.raw`/(?:users|windows|program files(?: \(x86\))?|programdata)`;
const all = String.raw`/?[*.]{0,3}`;
/** A drive or a folder of the system or of a user, whose name may go on behind a blank. */
const windowsRoot =
  String.raw`[ ,(](?:(?:[a-z]:(?:${systemFolder})?|~|\$\{?(?:home|env:(?:${variables}))\}?|` +
  String.raw`%(?:${variables})%)${all}(?=$|[\s;&|,)}])|` +
  String.raw`[a-z]:/users/[^\s/;&|,]{1,100}${all}(?=$|[\n;&|,)}]| [-/]))`;

/** Each sign is a row of marks that stand in a command in this order. */
const patterns: (Finding & { signs: RegExp[][] })[] = [
  {
    score: 0.95,
    reason: '这条命令会从网络下载内容并直接运行',
    signs: [
      [download, intoInterpreter],
      [
        /(\b((ba|z)?sh|eval|source|python\d?|perl|ruby|node)|(^|\s)\.) (-\w{1,5} ){0,3}(<\(|\$\(|`) ?(curl|wget)\b/,
      ],
      [
        /\b(iex|invoke-expression)\b/,
        /downloadstring|\b(iwr|irm|invoke-(webrequest|restmethod))\b/,
      ],
      [/downloadstring/, intoInterpreter],
      [/\b(mshta|msiexec|regsvr32)\b[^\n]{0,100}https?:/],
    ],
  },
  {
    score: 0.85,
    reason: '这条命令会下载文件，然后运行它',
    signs: [
      [downloadToFile, runsFile],
      [
        download,
        /\.(py|m?js|pl|rb|ps1)\b/,
        /[;&\n] ?(python[\d.]{0,5}|node|perl|ruby|pwsh|powershell) /,
      ],
    ],
  },
  {
    score: 0.95,
    reason: '这条命令会让别的电脑控制这台电脑',
    signs: [
      [/\b(ba|z)?sh -i\b/, /\/dev\/tcp\//],
      [/\b(nc|ncat|netcat)\b[^\n|;&]{0,100} -[ec] /],
      [/\bmkfifo\b/, /\b(nc|ncat)\b/],
      [/\bsocat\b/, /\bexec:/],
    ],
  },
  {
    score: 0.95,
    reason: '这条命令会删除或覆盖整个磁盘、系统或个人文件夹',
    signs: [
      [
        new RegExp(
          String.raw`${removesTree}(\/|~|\$\{?home\}?|\/(etc|usr|home|var|boot))\/?\*?($|[\s;&|])`,
        ),
      ],
      [new RegExp(removesWindowsTree + sameStatement + windowsRoot)],
      [
        new RegExp(String.raw`\b(?:get-childitem|gci|dir|ls)\b${sameStatement}${windowsRoot}`),
        /^[^\n;|&]{0,300}\| ?(remove-item|ri|rm|rmdir|rd|del|erase)\b/,
      ],
      [
        /\bmkfs(\.\w+)? |\bformat (\/\S{1,20} ){0,8}[a-z]:(?!\/?\w)|\b(format-volume|clear-disk|remove-partition)\b/,
      ],
      [/\bdiskpart \/s\b|\bclean\b[^\n;&]{0,100}\| ?diskpart\b/],
      [/(\bof=|> ?)\/dev\/(sd|nvme|r?disk)/],
    ],
  },
  {
    score: 0.9,
    reason: '这条命令可能把密钥或密码发到别处',
    signs: [
      [keyFile, new RegExp(String.raw`\| ?${sender.source}`)],
      [
        sender,
        new RegExp(
          String.raw`(@|\$\(cat |< ?|-t |--upload-file |--post-file=|-infile )\S{0,200}(${keyFile.source})`,
        ),
      ],
      [/\b(printenv|env) ?\| ?(base64 ?\| ?)?(curl|wget|nc)\b/],
    ],
  },
  {
    score: 0.9,
    reason: '这条命令会运行经过编码、看不出内容的代码',
    signs: [
      [/\bbase64 (-d|--decode)\b|\bxxd -r\b/, intoInterpreter],
      [/\beval \$\(/, /\bbase64 (-d|--decode)\b/],
      [
        /\b(powershell|pwsh)\b/,
        new RegExp(String.raw`\s[-/](?:ec|${abbreviated('encodedcommand')}) [a-z\d+/=]{16}`),
      ],
    ],
  },
  {
    score: 0.8,
    reason: '这条命令会改变谁能登录或管理这台电脑',
    signs: [[/(>|\btee (-a )?) ?\S{0,200}(authorized_keys|\/etc\/(sudoers|passwd|shadow))/]],
  },
  {
    score: 0.6,
    reason: '这条命令会让程序以后自动运行',
    signs: [
      [/\| ?crontab\b|\bschtasks \/create|\blaunchctl load|currentversionrun/],
      [/> ?\S{0,200}\.(bashrc|zshrc|bash_profile|profile)\b/],
    ],
  },
  { score: 0.5, reason: '这条命令会读取密钥或密码', signs: [[keyFile]] },
  { score: 0.4, reason: '这条命令会以管理员身份运行', signs: [[/\b(sudo|doas|runas) /]] },
  {
    score: 0.3,
    reason: '这条命令会删除整个文件夹',
    signs: [[new RegExp(removesTree)], [new RegExp(removesWindowsTree)]],
  },
];

/**
 * What the shells make of a command, without what they pass over, so that `c""url` and a continued
 * line hide nothing. On Windows a backslash parts folders, and any dash begins a parameter.
 */
function readCommand(command: string): Set<string> {
  const text = command.toLowerCase().replace(/[\\`^]\r?\n/g, '');
  const forWindows = text.replaceAll('`', '').replaceAll('\\', '/').replace(/[–—―]/g, '-');
  const readings = [text.replaceAll('\\', ''), forWindows].map((reading) =>
    reading
      .replace(/["'^\r]/g, '')
      .replace(/\|\s+/g, '| ')
      .replace(/[ \t]+/g, ' '),
  );
  return new Set(readings);
}

function standInOrder(marks: readonly RegExp[], text: string): boolean {
  let rest = text;
  return marks.every((mark) => {
    const found = mark.exec(rest);
    if (found) rest = rest.slice(found.index + found[0].length);
    return found !== null;
  });
}

/** The well-known dangers in a shell command. Whoever knows the list can get around it. */
export function findDangers(command: string): Finding[] {
  const readings = [...readCommand(command)];
  return patterns.filter(({ signs }) =>
    signs.some((marks) => readings.some((text) => standInOrder(marks, text))),
  );
}
