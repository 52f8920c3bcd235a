/** What Chinese readers know the styles as that every workbook offers. */
const CHINESE_NAMES: Readonly<Record<string, string>> = {
  Normal: '常规',
  Title: '标题',
  'Heading 1': '标题 1',
  'Heading 2': '标题 2',
  'Heading 3': '标题 3',
  'Heading 4': '标题 4',
  Good: '好',
  Bad: '差',
  Neutral: '适中',
  Input: '输入',
  Output: '输出',
  Calculation: '计算',
  'Check Cell': '检查单元格',
  'Linked Cell': '链接单元格',
  Total: '汇总',
  Note: '注释',
  'Warning Text': '警告文本',
  'Explanatory Text': '解释性文本',
  Percent: '百分比',
  Comma: '千位分隔',
  'Comma [0]': '千位分隔[0]',
  Currency: '货币',
  'Currency [0]': '货币[0]',
}

/** The name of a cell style as a reader of the language knows it. Files keep their own. */
export const shownCellStyle = (name: string, locale: string): string =>
  locale.startsWith('zh') ? (CHINESE_NAMES[name] ?? name.replace(/\bAccent(?=\d$)/, '着色 ')) : name
