/** What converters tell of older files that they can't take over whole, with the same in Chinese. */
const chineseLosses: Readonly<Record<string, string>> = {
  'Bubble charts are drawn as points': '气泡图显示为散点图',
  'Charts of several kinds are drawn as their first kind': '组合图表按第一种类型显示',
  'Columns of an unknown kind were left empty': '未知类型的列留空',
  'Conditional formats of rare kinds were left out': '少见的条件格式已省略',
  'Damaged columns were left empty': '损坏的列留空',
  'Damaged parts of the file were left out': '文件的损坏部分已省略',
  'Damaged parts of sheets were left out': '工作表的损坏部分已省略',
  'Drawn shapes were left out': '绘制的形状已省略',
  'Embedded objects are kept as pictures': '嵌入对象保留为图片',
  'Filters by colour or by lists of values can only be cleared': '按颜色或按值列表的筛选只能清除',
  'Form controls were left out': '表单控件已省略',
  'Formulas that can’t be read keep their results alone': '无法读取的公式仅保留结果',
  'Macro sheets were left out': '宏工作表已省略',
  'Old text boxes became ordinary paragraphs': '旧式文本框转换为普通段落',
  'Of an animation only the first picture is kept': '动画仅保留第一帧',
  'Pages after the first were left out': '第一页之后的页面已省略',
  'Pictures of kinds that aren’t supported were left out': '不支持的图片已省略',
  'Row states were left out': '行状态已省略',
  'Rules with formulas that can’t be read were left out': '公式无法读取的规则已省略',
  'Some texts are damaged and were left out': '部分损坏的文本已省略',
  'Surface charts are drawn as areas': '曲面图显示为面积图',
  'The file ends early, so its last part may be missing': '文件提前结束，末尾部分可能缺失',
  'The picture is too large to be edited whole, so it was made smaller': '图片过大，无法完整编辑，已缩小',
  'The theme is damaged; the usual one was taken': '主题已损坏，改用默认主题',
}

/** The losses as one text. Those that name something of the file are told as the converter says them. */
export function describeLosses(losses: readonly string[], inChinese: boolean): string {
  // An empty list gives an empty string here, and the Chinese path below does the same.
  if (!inChinese) return losses.join('; ')
  const translated = losses.map((loss) => {
    // The first group is lazy, so a number in brackets at the very end falls to the second: “Form
    // controls were left out (3)” splits into the sentence and “ (3)”. Without a number the second
    // group is undefined, and `count` becomes empty. A loss with a line break inside doesn't
    // match, as the dot stops there; the empty array then lets `text` fall back to the whole loss.
    const [, text = loss, count = ''] = /^(.*?)( \(\d+\))?$/.exec(loss) ?? []
    // The lookup is exact, down to the curly apostrophe in “can’t”, so a converter's wording and
    // its key must change together. `count` brings its own leading space.
    return `${chineseLosses[text] ?? text}${count}`
  })
  return translated.join('；')
}
