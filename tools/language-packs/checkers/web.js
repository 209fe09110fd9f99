import { parse } from 'parse5';
import {
  getCSSLanguageService,
  getLESSLanguageService,
  getSCSSLanguageService,
  TextDocument,
} from 'vscode-css-languageservice';
import { issue, serve } from './serve.js';

/** The parser tells only the codes of the HTML standard. The first row that fits holds. */
const htmlWords = [
  [/^duplicate-attribute/, '属性重复'],
  [/^missing-attribute-value/, '属性缺少值'],
  [/^missing-whitespace-between-attributes/, '属性之间缺少空格'],
  [/^end-tag-with-attributes/, '结束标签不能带属性'],
  [/attribute-name/, '属性名中有无效字符，请检查引号和尖括号'],
  [/attribute-value/, '含特殊字符的属性值需要加引号'],
  [/^non-void-html-element/, '此标签不能自闭合，需要结束标签'],
  [/solidus/, '标签中有多余的「/」'],
  [/^eof-in-comment/, '注释没有结束'],
  [/^eof-|after-eof$/, '标签没有结束'],
  [/tag-name/, '标签名无效'],
  [/^end-tag-without/, '结束标签没有对应的开始标签'],
  [/^closing-of-element/, '内部还有未结束的标签'],
  [/comment/, '注释写法有误'],
  [/character-reference/, '字符引用写法有误'],
  [/doctype/, '文档类型声明有误'],
  [/head/, '此内容不能放在这里'],
  [/input-stream|null-character/, '含有无效字符'],
];

function checkHtml(text) {
  const issues = [];
  function onParseError({ code, startOffset, endOffset }) {
    // A part of a page needs no doctype.
    if (code === 'missing-doctype') return;
    const words = htmlWords.find(([codes]) => codes.test(code))?.[1] ?? `写法有误（${code}）`;
    issues.push(issue(startOffset, endOffset - startOffset, words));
  }
  parse(text, { onParseError });
  return issues;
}

const styleServices = {
  css: getCSSLanguageService,
  scss: getSCSSLanguageService,
  less: getLESSLanguageService,
};
const ERROR_SEVERITY = 1;

function checkStyles(ext, text) {
  const service = styleServices[ext]();
  const document = TextDocument.create('checked', ext, 1, text);
  const found = service.doValidation(document, service.parseStylesheet(document));
  return found.map(({ range, message, severity }) => {
    const start = document.offsetAt(range.start);
    return issue(start, document.offsetAt(range.end) - start, message, severity !== ERROR_SEVERITY);
  });
}

serve((ext, text) => (ext in styleServices ? checkStyles(ext, text) : checkHtml(text)));
