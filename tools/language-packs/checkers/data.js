import { printParseErrorCode, visit } from 'jsonc-parser';
import { parseAllDocuments } from 'yaml';
import { issue, serve } from './serve.js';

const jsonWords = {
  InvalidSymbol: '无法识别的内容，文本需要加双引号',
  InvalidNumberFormat: '数字格式有误',
  PropertyNameExpected: '缺少属性名，或前面多了逗号',
  ValueExpected: '缺少值',
  ColonExpected: '缺少冒号',
  CommaExpected: '缺少逗号',
  CloseBraceExpected: '缺少「}」',
  CloseBracketExpected: '缺少「]」',
  EndOfFileExpected: '结尾有多余的内容',
  InvalidCommentToken: 'JSON 不允许注释',
  UnexpectedEndOfComment: '注释没有结束',
  UnexpectedEndOfString: '字符串缺少结束引号',
  UnexpectedEndOfNumber: '数字不完整',
  InvalidUnicode: 'Unicode 转义有误',
  InvalidEscapeCharacter: '转义字符无效',
  InvalidCharacter: '字符串中的控制字符需要转义',
};

function checkJson(text) {
  const issues = [];
  const onError = (code, offset, length) =>
    issues.push(issue(offset, length, jsonWords[printParseErrorCode(code)]));
  visit(text, { onError }, { disallowComments: true });
  return issues;
}

function checkYaml(text) {
  return parseAllDocuments(text, { prettyErrors: false })
    .flatMap(({ errors, warnings }) => [...errors, ...warnings])
    .map(({ pos: [start, end], message, name }) =>
      issue(start, end - start, message, name === 'YAMLWarning'),
    );
}

serve((ext, text) => (ext === 'json' ? checkJson(text) : checkYaml(text)));
