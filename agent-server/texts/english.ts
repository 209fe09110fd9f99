/**
 * What this program says in the code, and its English. `{0}` stands for a value, which is translated
 * as well. Where several fit, the one with the longest own text counts.
 */
export const english: Readonly<Record<string, string>> = {
  // Providers and their models
  内置演示模型: 'Built-in demo model',
  '无需网络和 API Key，只能完成列目录、读文件等简单操作。':
    'Needs no network and no API key; can only do simple things such as listing folders and reading files.',
  本机模型: 'Local models',
  '在这台电脑上运行下载的模型，无需网络和 API Key。':
    'Runs downloaded models on this computer, without network or API key.',
  '通过 OpenAI API 使用 GPT 系列模型。': 'GPT models through the OpenAI API.',
  '通过 Anthropic API 使用 Claude 系列模型。': 'Claude models through the Anthropic API.',
  '使用在本机或局域网中运行的开源模型，通常不需要 API Key。':
    'Open models that run on this computer or in the local network, usually without an API key.',
  '通过 Hugging Face Inference Providers 使用开源模型。':
    'Open models through Hugging Face Inference Providers.',
  '{0} 没有设置项 {1}。': '{0} has no setting {1}.',
  '没有模型服务“{0}”。': 'There is no provider “{0}”.',
  '模型服务“{0}”已不存在。': 'The provider “{0}” no longer exists.',
  '{0} 不是自定义模型服务。': '{0} is not a custom provider.',
  '{0} 含有不能发送的字符，例如中文或全角符号，请重新复制或输入。':
    '{0} contains characters that cannot be sent. Copy or type it again.',
  'API 密钥': 'The API key',
  '请求头 {0} 的值': 'The value of header {0}',
  '“{0}”不能作为请求头的名称。': '“{0}” cannot be the name of a header.',
  '这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。':
    'This provider has no sign-in in the browser. Enter its API key in Settings → Models.',
  '没有找到这个凭据。': 'This credential was not found.',
  'API 地址无效，它应以 http:// 或 https:// 开头。':
    'The API address must begin with http:// or https://.',
  'API 地址不能包含用户名或密码。': 'The API address must not contain a user name or password.',
  '{0} 还没有 API Key，{1}。': '{0} has no API key yet: {1}.',
  请退出账号后重新登录: 'sign out and sign in again',
  '请在“设置 → 模型”中填写': 'enter it in Settings → Models',
  '登录已失效，请退出账号后重新登录。': 'The sign-in has expired. Sign out and sign in again.',
  '模型服务没有接受 API Key，请在“设置 → 模型”中检查。':
    'The provider did not accept the API key. Check it in Settings → Models.',
  '模型服务没有接受 API Key，它可能填错了或已失效。':
    'The provider did not accept the API key. It may be wrong or expired.',

  // Answers of providers
  '与模型服务 {0} 的连接中断了。发送“继续”可以接着做。':
    'The connection to {0} broke off. Send “continue” to go on.',
  '模型服务的回答无法识别。': 'The answer of the provider cannot be read.',
  '模型服务的回答过长，已停止接收。': 'The answer of the provider was too long and was cut off.',
  '这个任务还没有做完就中断了。发送“继续”可以接着做。':
    'This task broke off before it was done. Send “continue” to go on.',
  '模型的回答中断了。': 'The answer of the model broke off.',
  '模型服务长时间没有响应。': 'The provider has not answered for a long time.',
  '无法连接模型服务 {0}：{1}。': 'Cannot connect to {0}: {1}.',
  '那里没有服务在运行，请检查地址和端口':
    'no service is running there; check the address and the port',
  '找不到这个地址，请检查地址和网络':
    'the address was not found; check the address and the network',
  '连接超时，请检查地址和网络': 'the connection timed out; check the address and the network',
  对方的证书不可信: 'its certificate is not trusted',
  网络不通: 'there is no network',
  请检查地址和网络: 'check the address and the network',
  '{0} 返回的不是模型服务的回答，请检查 API 地址。':
    'What {0} returned is no answer of a provider. Check the API address.',
  '{0}。可以在“企业管理”中选择由谁付费，也可以在“设置 → 模型”中换用其他模型服务。':
    '{0}. Choose who pays in 企业管理, or use another provider in Settings → Models.',
  '{0}。充值后可以继续，也可以在“设置 → 模型”中换用其他模型服务。':
    '{0}. Top up to go on, or choose another provider in Settings → Models.',
  模型服务的额度已用完: 'The credits of the provider are used up',
  '对话太长，超出了模型的上下文：{0}': 'The chat is too long for the model: {0}',
  '模型的上下文太小，放不下助手的说明和这条消息：{0}':
    'The model’s context has no room for the assistant’s instructions and this message: {0}',
  '对话太长，超出了模型的上下文。': 'The chat is too long for the model.',
  '模型服务的地址会跳转到别处，请填写最终地址。':
    'The address of the provider leads elsewhere. Enter the final address.',
  '模型服务返回错误（{0}）：{1}': 'The provider returned an error ({0}): {1}',
  '内容没有通过模型服务的审核，可以修改消息后重新发送：{0}':
    'The provider’s content filter refused this. You can edit the message and send it again: {0}',
  '内容没有通过模型服务的审核，可以修改消息后重新发送。':
    'The provider’s content filter refused this. You can edit the message and send it again.',
  '模型服务返回错误（{0}）。': 'The provider returned an error ({0}).',
  '{0} 今天的用量已用完，可以先换用其他模型。':
    '{0} Today’s quota is used up; another model can go on.',
  '模型服务没有这个地址或模型（404）：{0}': 'The provider has no such address or model (404): {0}',
  '模型服务没有这个地址或模型（404）。': 'The provider has no such address or model (404).',
  '{0} 约 {1}后可以再试。': '{0} Try again in about {1}.',
  '{0} 分钟': '{0} minutes',
  '{0} 小时': '{0} hours',
  '模型服务要求稍后再问，{0} 秒后自动继续…': 'The provider asks to wait; going on in {0} s…',
  '模型服务暂时没有响应，正在重试（{0}）…': 'The provider does not answer, trying again ({0})…',

  // Notices in a chat
  '模型没有给出回答。可以再发一次，或切换模型。':
    'The model gave no answer. Send the message again, or switch models.',
  // Only older chats have this one.
  '模型没有给出回答。': 'The model gave no answer.',
  '模型没有再说什么。如果还没有做完，可以发送“继续”。':
    'The model said no more. If the work is not done yet, send “continue”.',
  '模型拒绝了这个请求。': 'The model refused this request.',
  '模型服务的内容审核中断了这个回答，它没有写完。可以修改消息后重新发送。':
    'The provider’s content filter ended this answer before it was complete. You can edit the message and send it again.',
  '模型达到了输出上限，没有给出回答。': 'The model reached its output limit without an answer.',
  '{0}模型达到了输出上限，结果不完整。':
    '{0}The model reached its output limit; the result is incomplete.',
  '较早的对话已整理成摘要，模型从摘要继续，原文仍可查看。':
    'The earlier conversation was summarised. The model goes on from the summary; the original can still be read.',
  '对话还很短，不需要整理。': 'The chat is still short and needs no summary.',
  '正在连接扩展 {0}': 'Connecting to {0}',
  '这个服务器要求登录。请在扩展的“请求头”里填写访问令牌。':
    'This server wants a sign-in. Enter an access token under “Request Headers” of the extension.',
  '访问令牌没有被接受，可能已过期：{0}':
    'The access token was not accepted. It may have expired: {0}',
  '扩展 {0} 还没有应答，先不等它；连接后即可使用。':
    '{0} has not answered yet. It can be used as soon as it is connected.',
  '正在处理 /{0}': 'Working on /{0}',
  任务已暂停: 'The task is paused',
  '模型连续 {0} 次达到输出上限，没有写完要做的操作，先停在这里。可以请它分成几部分来写。':
    'The model reached its output limit {0} times in a row before its action was written, so it stops here. Ask it to write in several parts.',
  '模型连续 {0} 次没有写对要做的操作，先停在这里。可以发送“继续”，或切换模型。':
    'The model failed {0} times in a row to write an action that can run, so it stops here. Send “continue”, or switch models.',
  '已连续工作 {0} 轮，先停在这里。需要继续时请告诉我。':
    'Stopped after {0} rounds of work. Tell me to go on if you like.',
  '任务没有做完，原因见运行记录': 'The task is not finished; its run tells why',
  '对话很长，最早的内容这次没有发给模型。':
    'The chat is long; its earliest part was not sent to the model this time.',
  '模型的上下文只有 {0} 个 token，有 {1} 个工具没有带上。在模型服务中调大上下文后即可全部使用。':
    'The model has a context of only {0} tokens, so {1} tools were left out. With a larger context all can be used.',
  '{0}（已 {1} 秒）…': '{0} ({1} s)…',
  正在整理较早的对话: 'Summarising the earlier conversation',
  正在整理较早的工具调用: 'Summarising earlier tool calls',
  '没有得到摘要，对话保持原样。': 'There was no summary; the chat stays as it is.',
  'Orvane 账号已切换，这一轮停在这里。发送“继续”可以接着做。':
    'The Orvane account was switched, so this turn stopped. Send “continue” to go on.',
  '这个定时任务由另一个 Orvane 账号付费，它现在没有登录，所以没有执行。登录那个账号后会按时执行；要改由当前账号付费，请在“定时任务”里修改它的时间并保存。':
    'Another Orvane account pays for this scheduled task and is not signed in now, so it did not run. It runs at its times once that account is signed in. To pay with the current one, change and save its time under scheduled tasks.',
  '这个定时任务由另一个 Orvane 账号付费，它现在没有登录，所以停在这里，没有做完。发送“继续”可以接着做，由当前账号付费；以后也要由当前账号付费，请在“定时任务”里修改它的时间并保存。':
    'Another Orvane account pays for this scheduled task and is not signed in now, so it stopped here, unfinished. Send “continue” to go on at the cost of the current one. To let that one pay from now on, change and save its time under scheduled tasks.',
  '当前模型看不了图片，图片没有发给它。需要时请换用能看图片的模型。':
    'This model cannot see pictures, so they were not sent. Choose a model that can.',
  '模型服务没有接受对话中的图片，已不带图片提问。':
    'The provider did not accept the pictures of the chat; the question went out without them.',
  '模型服务没有接受之前的一条消息，已不带它提问。':
    'The provider did not accept an earlier message; the question went out without it.',
  '模型服务没有接受之前的几条消息，已不带它们提问。':
    'The provider did not accept some earlier messages; the question went out without them.',
  '模型服务没有接受工具返回的内容，已不带它提问。':
    'The provider did not accept what a tool returned; the question went out without it.',
  '当前模型在这个模型服务中使用工具时不能思考，所选的思考强度没有生效。':
    'With this provider, the current model cannot think while it uses tools. The chosen thinking effort has no effect.',
  '当前模型服务不接受工具调用，已改用文字调用工具，效果可能差一些。':
    'This provider takes no tool calls, so tools are called in text, which may work less well.',
  '当前模型服务没有接受全部工具，少了 {0} 个，来自扩展 {1}。':
    'The provider did not accept all tools: {0} of {1} were left out.',
  '当前模型服务没有接受全部工具，少了 {0} 个，来自扩展 {1}。需要它们时，可以关闭暂时不用的扩展。':
    'The provider did not accept all tools: {0} of {1} were left out. Switch off extensions that you do not need now.',

  // Models on this computer
  '模型库中没有 {0} 的这个版本。': 'The model hub has no such version of {0}.',
  '模型已从内存中卸载，回答到此为止。': 'The model was unloaded, which ended its answer.',
  '这台电脑上没有模型 {0}。': 'The model {0} is not on this computer.',
  '模型 {0} 不在这台电脑上。请在输入框下方更换模型，或到“设置 → 本地推理”下载它。':
    'The model {0} is not on this computer. Choose another one below the text box, or download it in the settings.',
  '正在加载模型…': 'Loading the model…',
  '正在加载模型。它需要 {0} 内存，现在只剩 {1}，回答可能很慢；关闭其他程序会有帮助…':
    'Loading the model. It needs {0} of memory and only {1} is free, so it may be slow; closing other programs helps…',
  '本机引擎意外退出了。再发一条消息会重新加载模型；如果总是这样，请换用更小的模型。':
    'The local engine quit unexpectedly. Another message loads the model again; if this goes on, choose a smaller one.',
  '占用最小，回答质量明显下降': 'Smallest, clearly worse answers',
  '占用小，回答质量有所下降': 'Small, somewhat worse answers',
  大小与质量均衡: 'A balance of size and quality',
  '质量好，占用较大': 'Good quality, larger',
  '接近或等于原始质量，占用很大': 'Nearly or fully the original quality, very large',
  '模型库中缺少这个模型的部分文件。': 'The model hub lacks some files of this model.',
  'Orvane 还没有在 Hugging Face 登记，暂时不能从这里登录。请到“设置 → 模型 → 配置服务商”，在 Hugging Face 中填写访问令牌（HF_TOKEN）。':
    'Signing in to Hugging Face is not possible from here yet. Enter an access token (HF_TOKEN) for Hugging Face in the provider settings.',
  '没有等到登录结果，请重试。': 'The sign-in was not finished in time. Try again.',
  '登录被取消了。': 'The sign-in was cancelled.',
  '模型库拒绝了登录（{0}）。': 'The model hub refused the sign-in ({0}).',
  '无法打开浏览器。': 'The browser cannot be opened.',
  '“{0}” 不是模型库中的名称。': '“{0}” is no name of the model hub.',
  '无法连接模型库 {0}，请检查网络。': 'Cannot connect to the model hub {0}. Check the network.',
  '模型库没有接受访问令牌，请在“设置 → 模型 → 配置服务商”的 Hugging Face 中检查。':
    'The model hub did not accept the access token. Check it at Hugging Face in the provider settings.',
  '模型库返回错误（{0}）。': 'The model hub returned an error ({0}).',
  '“{0}” 不是模型的名称。': '“{0}” is no name of a model.',
  '开始下载的窗口已关闭，下载中断了。重试时接着下载。':
    'The window that began the download was closed. Trying again goes on where it stopped.',
  '下载失败：{0}': 'The download failed: {0}',
  '磁盘空间不足：需要 {0}，只剩 {1}。': 'Not enough disk space: {0} needed, {1} left.',
  '磁盘已满。腾出空间后重试，会接着下载。':
    'The disk is full. Make room and try again; the download goes on where it stopped.',
  '与 {0} 的连接中断了。已下载的部分会保留，重试时接着下载。':
    'The connection to {0} broke off. What was downloaded is kept; trying again goes on from there.',
  '下载的文件与模型库公布的校验值不符，已将它删除。请重试。':
    'The downloaded file did not match its checksum and was deleted. Try again.',
  '模型库拒绝了下载：这个模型需要先登录，并在它的页面上取得许可。':
    'The model hub refused the download: sign in first, and ask for access on the page of the model.',
  '模型库中已经没有这个文件。': 'The model hub no longer has this file.',
  '模型正在回答另一个对话，随后轮到这里…': 'The model is answering another chat; this one is next…',
  '对话和助手的说明共 {0} 个 token，超出了模型的上下文（{1}）。请在模型设置中增大上下文，或换用其他模型。':
    'Chat and instructions have {0} tokens, more than the context of the model ({1}). Enlarge it in the settings of the model, or choose another one.',
  '正在阅读对话…': 'Reading the chat…',
  '模型仍在工作（已 {0} 秒）…': 'The model is still working ({0} s)…',
  '这台电脑不能运行本机模型：{0}': 'This computer cannot run local models: {0}',
  '内存不足，无法加载这个模型。请关闭其他程序、在模型设置中减小上下文，或换用更小的模型。':
    'There is not enough memory for this model. Close other programs, reduce the context in its settings, or choose a smaller one.',
  '这个模型文件无法加载：它可能已损坏，或不受本机引擎支持。可以在“设置 → 本地推理”中删除后重新下载。':
    'This model cannot be loaded: its file may be damaged, or the engine does not support it. Delete it in the settings and download it again.',
  '模型设置中的对话模板无法使用：{0}':
    'The chat template in the settings of the model cannot be used: {0}',

  // Speech
  '在这台电脑上识别，录音不会离开本机。':
    'Recognised on this computer; recordings do not leave it.',
  '使用硅基流动的语音识别，录音会发送到它的服务器。':
    'Speech recognition by SiliconFlow; recordings are sent to its servers.',
  '使用 OpenAI 的语音识别，录音会发送到它的服务器。':
    'Speech recognition by OpenAI; recordings are sent to its servers.',
  '设置 → 模型': 'Settings → Models',
  '最快、占用最少，适合配置较低的电脑；中文容易出错。':
    'The fastest and smallest, for simple computers; makes mistakes in Chinese.',
  '速度与准确度均衡。': 'A balance of speed and accuracy.',
  '最准确，中文效果最好，识别较慢。': 'The most accurate, also in Chinese, but slower.',
  '还没有选择本机语音模型，请在语音设置中下载并选择一个。':
    'No local speech model is chosen. Download and choose one in the dictation settings.',
  '录音的格式不受支持。': 'The format of the recording is not supported.',
  '{0}。请再试一次；如果仍然失败，请在语音设置中删除模型后重新下载。':
    '{0}. Try again; if it still fails, delete the model in the dictation settings and download it again.',
  本机语音引擎意外退出了: 'The local speech engine quit unexpectedly',
  本机语音引擎无法载入模型: 'The local speech engine cannot load the model',
  '模型库中缺少这个语音模型的文件。': 'The model hub lacks files of this speech model.',
  '没有语音模型“{0}”。': 'There is no speech model “{0}”.',
  '没有听写服务“{0}”。': 'There is no dictation service “{0}”.',
  '还没有填写听写服务的 API 密钥，请在语音设置中添加。':
    'The dictation service has no API key yet. Add it in the dictation settings.',
  '听写服务没有接受 API 密钥，请在语音设置中检查。':
    'The dictation service did not accept the API key. Check it in the dictation settings.',
  '实时语音已关闭，可在“设置 → 聊天”中开启':
    'Live voice is off; it can be switched on in Settings → Chat',
  '实时语音需要 OpenAI 的 API Key，请在“设置 → 模型”中填写':
    'Live voice needs an API key of OpenAI; enter it in Settings → Models',
  '语音服务没有确认通话已结束。': 'The voice service did not confirm the end of the call.',
  开始实时语音: 'Start live voice',

  // Prompts
  '每次请求开头的系统提示词。变量：extensions、date、platform、working_dir':
    'The system prompt that begins each request. Variables: extensions, date, platform, working_dir',
  把较早的对话整理成摘要时使用: 'Has earlier conversation summarised',
  把较早的工具请求和结果整理成摘要时使用: 'Has earlier tool calls and their results summarised',
  告诉子代理它的角色和交付方式: 'Tells a sub-agent its part and how to deliver its result',
  '在工作流的会话中引出工作流的指令。变量：title、instructions':
    'Introduces the instructions of a recipe in its sessions. Variables: title, instructions',
  '模板有误：{0}': 'The template has an error: {0}',
  '缺少 {% endif %}、{% endfor %} 之类的结束标记':
    'an end such as {% endif %} or {% endfor %} is missing',

  // Skills
  'SKILL.md 开头的字段超过 64 KB。': 'The fields at the head of SKILL.md exceed 64 KB.',

  // Secrets
  '系统钥匙串没有应答。请在桌面会话中启动 Orvane，然后重试。':
    'The system’s keychain does not answer. Start Orvane in a desktop session and try again.',
  '正在等待系统钥匙串：它已锁定，密钥保存在其中。请解锁系统钥匙串，然后重试。':
    'Waiting for the system’s keychain, which is locked and holds the key. Unlock it and try again.',
  '系统钥匙串不接受这个密钥。': 'The system’s keychain does not accept this key.',
  '系统钥匙串出错，请稍后重试。': 'The system’s keychain failed. Try again later.',
};
