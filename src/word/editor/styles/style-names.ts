/** What Chinese readers know the styles as that files name in English. */
const CHINESE_NAMES: readonly (readonly [name: RegExp, chinese: string])[] = [
  [/^normal$/, '正文'],
  [/^title$/, '标题'],
  [/^subtitle$/, '副标题'],
  [/^heading (\d)$/, '标题 $1'],
  [/^quote$/, '引用'],
  [/^intense quote$/, '明显引用'],
  [/^list paragraph$/, '列表段落'],
  [/^no spacing$/, '无间隔'],
  [/^body text$/, '正文文本'],
  [/^body text indent$/, '正文文本缩进'],
  [/^normal indent$/, '正文缩进'],
  [/^normal \(web\)$/, '普通（网站）'],
  [/^plain text$/, '纯文本'],
  [/^caption$/, '题注'],
  [/^header$/, '页眉'],
  [/^footer$/, '页脚'],
  [/^date$/, '日期'],
  [/^salutation$/, '称呼'],
  [/^closing$/, '结束语'],
  [/^signature$/, '签名'],
  [/^toc heading$/, '目录标题'],
  [/^toc (\d)$/, '目录 $1'],
  [/^table of figures$/, '图表目录'],
  [/^index (\d)$/, '索引 $1'],
  [/^footnote text$/, '脚注文本'],
  [/^endnote text$/, '尾注文本'],
  [/^annotation text$/, '批注文字'],
  [/^annotation subject$/, '批注主题'],
  [/^balloon text$/, '批注框文本'],
  [/^list bullet( \d)?$/, '列表项目符号$1'],
  [/^list number( \d)?$/, '列表编号$1'],
  [/^(?:no style, table grid|normal table)$/, '无样式表格'],
  [/^table grid$/, '网格型'],
]
/** The parts of which names of table styles are made. */
const CHINESE_TABLES: readonly (readonly [part: RegExp, chinese: string])[] = [
  [/^light /, '浅色'],
  [/^medium /, '中等深浅'],
  [/^dark /, '深色'],
  [/^colorful /, '彩色'],
  [/shading/, '底纹'],
  [/list/, '列表'],
  [/grid/, '网格'],
  [/ accent (\d)$/, ' 强调颜色 $1'],
]

/** The name of a style as a reader of the language knows it. Files keep their own. */
export function shownStyleName(name: string, locale: string): string {
  if (!locale.startsWith('zh')) return name
  const plain = name.toLowerCase()
  const known = CHINESE_NAMES.find(([pattern]) => pattern.test(plain))
  if (known) return plain.replace(...known)
  if (!/^(?:light|medium|dark|colorful) (?:shading|list|grid)/.test(plain)) return name
  return CHINESE_TABLES.reduce((text, [part, chinese]) => text.replace(part, chinese), plain)
}
