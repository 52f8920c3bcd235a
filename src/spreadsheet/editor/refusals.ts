/*
 * Turns the messages of refused changes into sentences for people, in English or Chinese. Each row
 * of refusals serves twice: its first string becomes the key of its texts and also, with the
 * placeholders made into named groups, a pattern that recognises such messages. refusalText tries
 * the patterns in the order of the rows, and the first that fits gives both the key and the values
 * to fill in. What fits none goes to failureText. Texts and patterns are built once, as the module
 * loads, and outside its placeholders a refusal has to agree with the thrown message character by
 * character.
 */
import { defineTexts, type EditorI18n, failureText } from '@/ui/base'

/** What the kernel refuses, in its own words; "{…}" stands for names. Then what people read, with a way out. */
const refusals: readonly (readonly [refusal: string, english: string, chinese: string])[] = [
  [
    'You can’t change part of an array',
    'An array formula fills these cells together. Select all of them first.',
    '这些单元格由数组公式共同填充。请先选择整个数组。',
  ],
  [
    'The cells {cells} are filled together',
    'One formula or data table fills {cells}, so no rows or columns can come or go within. Do it outside of them.',
    '{cells} 由同一个公式或模拟运算表填充，无法在其中插入或删除行列。请在其外部操作。',
  ],
  [
    'The cell is filled by the formula of another cell',
    'A formula in another cell fills this one. Change that formula instead.',
    '此单元格由其他单元格中的公式填充。请更改该公式。',
  ],
  [
    'Another list is no longer filtered',
    'A sheet filters one list at a time: the other one shows all of its rows again.',
    '每个工作表一次只能筛选一个列表：另一个列表已重新显示所有行。',
  ],
  [
    'Cells with content would be pushed off the sheet',
    'The last cells of the sheet hold something and would be lost. Clear them first.',
    '工作表末尾的单元格包含内容，继续操作将丢失这些内容。请先清除它们。',
  ],
  [
    'This would tear merged cells, a table or an array',
    'This would tear merged cells, a table or an array apart. Select all of it.',
    '此操作会拆散合并单元格、表格或数组。请选择其全部区域。',
  ],
  [
    'This would cut merged cells, a table or an array',
    'This would tear merged cells, a table or an array apart. Select all of it.',
    '此操作会拆散合并单元格、表格或数组。请选择其全部区域。',
  ],
  [
    'This would cut merged cells or an array',
    'This would tear merged cells or an array apart. Select all of it.',
    '此操作会拆散合并单元格或数组。请选择其全部区域。',
  ],
  [
    'The cells don’t fit on the sheet',
    'The cells don’t fit on the sheet. Begin further up or left.',
    '单元格超出工作表范围。请从更靠上或更靠左的位置开始。',
  ],
  [
    'The block doesn’t fit on the sheet',
    'The cells don’t fit on the sheet. Begin further up or left.',
    '单元格超出工作表范围。请从更靠上或更靠左的位置开始。',
  ],
  [
    'The range holds merged cells: separate {cells} first',
    'The range holds merged cells. Separate {cells} first.',
    '所选区域包含合并单元格。请先取消合并 {cells}。',
  ],
  [
    'The range holds an array: make it values first',
    'One formula fills several of these cells, so they can’t change places. Copy them and paste them as values first.',
    '其中多个单元格由同一公式填充，无法调换位置。请先复制它们并粘贴为值。',
  ],
  [
    '{cell} adds up rows that would move',
    '{cell} is a total of these rows and would go wrong. Select the rows of one section without it.',
    '{cell} 是这些行的合计，移动后会出错。请只选择一个部分的行，不含合计。',
  ],
  [
    '{cell} adds up only some of the rows that would move',
    'The total in {cell} leaves out the last of these rows and would change. Correct its formula first.',
    '{cell} 中的合计未包含这些行中的最后几行，排序后结果会改变。请先更正其公式。',
  ],
  [
    '{cell} counts on from rows that would move',
    '{cell} is calculated from other rows of its column and would go wrong. Copy the column and paste it as values first.',
    '{cell} 由本列其他行计算得出，排序后会出错。请先复制该列并粘贴为值。',
  ],
  [
    '{cell} is calculated from rows that would move',
    '{cell} is calculated from other rows of this list and would go wrong. Select the rows to sort without it.',
    '{cell} 由此列表中的其他行计算得出，移动后会出错。请选择要排序的行，不含该单元格。',
  ],
  [
    'Cells of a table or an array can’t be merged',
    'Cells of a table or an array can’t be merged.',
    '表格或数组中的单元格无法合并。',
  ],
  [
    'The range overlaps the table "{name}"',
    'The range overlaps the table “{name}”. Choose other cells.',
    '所选区域与表格“{name}”重叠。请选择其他单元格。',
  ],
  [
    'A table can’t hold merged cells: separate {cells} first',
    'A table can’t hold merged cells. Separate {cells} first.',
    '表格不能包含合并单元格。请先取消合并 {cells}。',
  ],
  [
    'A table can’t hold an array formula',
    'A table can’t hold an array formula. Remove it first.',
    '表格不能包含数组公式。请先移除该公式。',
  ],
  [
    'There is no room for a header row',
    'There is no room for a header row. Insert a row above first.',
    '没有空间放置标题行。请先在上方插入一行。',
  ],
  [
    'Nothing in the workbook is named as in "{name}"',
    '“{name}” uses a name that this workbook doesn’t have. Check how it is spelled.',
    '“{name}”使用了此工作簿中不存在的名称。请检查拼写。',
  ],
  [
    'The name "{name}" is taken',
    'The name “{name}” is taken. Choose another one.',
    '名称“{name}”已被使用。请使用其他名称。',
  ],
  [
    '"{name}" is no valid name: use letters, digits, "_" and ".", and no cell address',
    '“{name}” can’t be a name. Use letters, digits, “_” and “.”, and no cell address.',
    '“{name}”不能用作名称。请使用字母、数字、“_”和“.”，且不要使用单元格地址。',
  ],
  [
    'There is already a sheet named "{name}"',
    'There is already a sheet named “{name}”. Choose another name.',
    '已存在名为“{name}”的工作表。请使用其他名称。',
  ],
  [
    'A sheet name has 1 to 31 characters',
    'A sheet’s name has 1 to 31 characters.',
    '工作表名称的长度为 1 到 31 个字符。',
  ],
  [
    'A sheet name can’t begin or end with an apostrophe',
    'A sheet’s name can’t begin or end with an apostrophe.',
    '工作表名称的开头和结尾不能是单引号。',
  ],
  [
    'Other programs keep the sheet name "History" for themselves',
    'Excel keeps the name “History” for itself. Choose another one.',
    'Excel 保留了名称“History”。请使用其他名称。',
  ],
  [
    'A list that is typed has at most {count} characters',
    'A typed list has at most {count} characters. Write the items into cells and choose these, such as =A1:A20.',
    '直接输入的列表最多包含 {count} 个字符。请将各项写入单元格，然后选择这些单元格，例如 =A1:A20。',
  ],
  [
    'A link has at most {count} characters',
    'A link has at most {count} characters. Shorten its address.',
    '链接最多包含 {count} 个字符。请缩短地址。',
  ],
  [
    'A workbook must keep at least one visible sheet',
    'A workbook needs at least one visible sheet. Show or insert another one first.',
    '工作簿至少需要一个可见的工作表。请先显示或插入另一个工作表。',
  ],
  [
    'The value doesn’t match the validation rule of this cell.',
    'This cell only takes certain values. Enter another one.',
    '此单元格只接受特定的值。请输入其他值。',
  ],
  [
    'A cell holds at most {count} characters',
    'A cell holds at most {count} characters. Shorten the text.',
    '一个单元格最多包含 {count} 个字符。请缩短文本。',
  ],
  [
    'The workbook’s structure is protected.',
    'The sheets of this workbook are protected. Unprotect the workbook first.',
    '此工作簿的结构受保护。请先撤销工作簿保护。',
  ],
  [
    'The sheet "{name}" is protected.',
    'The sheet “{name}” is protected. Unprotect it first.',
    '工作表“{name}”受保护。请先撤销工作表保护。',
  ],
  [
    'Formulas that would lose what they read were left as they are.',
    'Formulas keep the names of sheets and cells that they read.',
    '公式会保留其引用的工作表和单元格名称。',
  ],
  ['The password is not correct.', 'The password is not correct. Try again.', '密码不正确。请重试。'],
  ['There is no group at this place', 'There is no group here.', '此处没有分组。'],
  [
    'This kind of picture isn’t supported',
    'This kind of picture can’t be used. Save it as PNG or JPEG first.',
    '无法使用此类图片。请先将其另存为 PNG 或 JPEG。',
  ],
  [
    '{cell} must hold a formula',
    '{cell} must hold a formula. Choose the cell that shall reach the value.',
    '{cell} 必须包含公式。请选择要达到目标值的单元格。',
  ],
  [
    '{cell} must hold a value, not a formula',
    '{cell} holds a formula. Choose a cell with a number.',
    '{cell} 包含公式。请选择包含数值的单元格。',
  ],
  ['{cell} must hold a number', '{cell} must hold a number.', '{cell} 必须包含数值。'],
  [
    'A constraint compares {cell} with as many cells or with one value',
    'The constraint on {cell} compares it with one value, or with as many cells.',
    '对 {cell} 的约束只能与一个值或相同数量的单元格比较。',
  ],
  ['The solver needs cells that it may change', 'Choose the cells that may change first.', '请先选择可变单元格。'],
  [
    'The cells belong to the pivot table "{name}"',
    'These cells belong to the pivot table “{name}”. Change the cells that it summarises, or its fields.',
    '这些单元格属于数据透视表“{name}”。请更改其源数据或字段。',
  ],
  [
    'The pivot table would cover "{name}"',
    'The pivot table would cover “{name}”. Choose another place.',
    '数据透视表会覆盖“{name}”。请选择其他位置。',
  ],
  [
    'The pivot table would cover a table',
    'The pivot table would cover a table. Choose another place.',
    '数据透视表会覆盖表格。请选择其他位置。',
  ],
  [
    'The pivot table would cover merged cells',
    'The pivot table would cover merged cells. Choose another place.',
    '数据透视表会覆盖合并单元格。请选择其他位置。',
  ],
  [
    'The pivot table would cover cells with content, such as {cell}',
    'The pivot table would cover cells with content, such as {cell}. Choose another place.',
    '数据透视表会覆盖包含内容的单元格（例如 {cell}）。请选择其他位置。',
  ],
  [
    'The pivot table doesn’t fit on the sheet',
    'The pivot table doesn’t fit on the sheet. Choose another place.',
    '数据透视表超出工作表范围。请选择其他位置。',
  ],
  [
    '{cell} reads the pivot table "{name}"',
    '{cell} reads the pivot table “{name}” and would then belong to another item. Insert or delete cells elsewhere.',
    '{cell} 引用数据透视表“{name}”，操作后会对应到其他项目。请在其他位置插入或删除单元格。',
  ],
  [
    'The pivot table has no values to draw',
    'The pivot table has no values yet. Add a field to them first.',
    '数据透视表还没有值。请先添加值字段。',
  ],
  [
    'The source of the pivot table is too large',
    'The data of the pivot table is too large. Choose fewer cells.',
    '数据透视表的源数据过大。请减少所选单元格。',
  ],
  [
    'The source of the pivot table has no rows below its headers',
    'The data of the pivot table has no rows below its headers.',
    '数据透视表的源数据在标题行下方没有数据。',
  ],
  [
    'The source of the pivot table can’t be found',
    'The data of the pivot table can’t be found. Choose its cells again.',
    '找不到数据透视表的源数据。请重新选择数据区域。',
  ],
  ['The source has no column "{name}"', 'The data has no column “{name}” any more.', '源数据中已没有“{name}”列。'],
  [
    'The column "{name}" can stand in rows, columns or filters only once',
    '“{name}” can stand in the rows, columns or filters only once.',
    '“{name}”只能在行、列或筛选中出现一次。',
  ],
  [
    'The data table would go beyond the sheet',
    'The data table doesn’t fit on the sheet.',
    '模拟运算表超出工作表范围。',
  ],
  [
    'The data table would cover the cells that it reads',
    'The data table would cover the cells that it reads. Choose other cells.',
    '模拟运算表会覆盖它所引用的单元格。请选择其他单元格。',
  ],
  [
    'Each input cell of a data table needs values',
    'Each input cell of the data table needs values.',
    '模拟运算表的每个输入单元格都需要对应的值。',
  ],
  [
    'A data table needs an input cell and values for it',
    'The data table needs an input cell and values for it.',
    '模拟运算表需要一个输入单元格及其对应的值。',
  ],
  [
    'A scenario changes at most {count} cells',
    'A scenario changes at most {count} cells. Choose fewer, or make several scenarios.',
    '一个方案最多可更改 {count} 个单元格。请减少单元格，或创建多个方案。',
  ],
  ['A scenario needs at least one cell', 'Choose at least one cell that changes.', '请至少选择一个可变单元格。'],
  [
    'A sheet name can’t contain \\ / ? * : [ or ]',
    'A sheet’s name can’t hold \\ / ? * : [ or ].',
    '工作表名称不能包含 \\ / ? * : [ 或 ]。',
  ],
  ['The style "Normal" can’t be deleted', 'The style “Normal” can’t be deleted.', '无法删除“常规”样式。'],
  [
    'The scale lies between 10 and 400 percent',
    'The scale lies between 10 and 400 percent.',
    '缩放比例必须在 10% 到 400% 之间。',
  ],
  ['A row height lies between 0 and 409 points', 'A row is 0 to 409 points high.', '行高必须在 0 到 409 磅之间。'],
  [
    'A column width lies between 0 and 255 characters',
    'A column is 0 to 255 characters wide.',
    '列宽必须在 0 到 255 个字符之间。',
  ],
  [
    'A hidden sheet can’t be shown: unhide it first',
    'This sheet is hidden. Unhide it first.',
    '此工作表已隐藏。请先取消隐藏。',
  ],
  [
    '{name} wasn’t refreshed: {reason}',
    '“{name}” uses something that can’t be calculated here. It stays as it is.',
    '“{name}”使用了此处无法计算的功能，因此保持不变。',
  ],
  [
    '{name} can’t be changed here: {reason}',
    '“{name}” uses something that can’t be calculated here, so it can’t be changed.',
    '“{name}”使用了此处无法计算的功能，因此无法更改。',
  ],
  ['A group has at least two drawings', 'Choose at least two objects to group.', '请至少选择两个对象进行组合。'],
  [
    'Print titles must be whole {what}: {text}',
    'Rows and columns that repeat on each page must be whole ones.',
    '每页重复的标题必须是整行或整列。',
  ],
  [
    'An operator is missing (at character {place})',
    'The formula lacks an operator at character {place}.',
    '公式在第 {place} 个字符处缺少运算符。',
  ],
  [
    'A value is missing (at character {place})',
    'The formula lacks a value at character {place}.',
    '公式在第 {place} 个字符处缺少值。',
  ],
  ['The formula ends too early (at character {place})', 'The formula is not complete.', '公式不完整。'],
  [
    'A "{sign}" is never closed (at character {place})',
    'The “{sign}” at character {place} of the formula is never closed.',
    '公式第 {place} 个字符处的“{sign}”没有闭合。',
  ],
  [
    'Unexpected character "{sign}" (at character {place})',
    'The formula can’t hold “{sign}” at character {place}.',
    '公式第 {place} 个字符处不能使用“{sign}”。',
  ],
]

/**
 * The whole refusal, placeholders included, names its texts, so the messages about the taken names
 * "Tax" and "Rate" share one key, which ends in: The name "{name}" is taken. Both refusalTexts and
 * patterns get their keys here. If either built its own, a message could be recognised and its
 * text not be found.
 */
const keyOf = (refusal: string) => `xlsx.refusal.${refusal}`

/**
 * Each key gets a pair, English before Chinese, as in the columns of a row. The key depends on the
 * refusal alone, so two refusals may share their sentences, as the ones about cells and a block
 * that don’t fit on the sheet do. Two rows with the same refusal would collapse into one key with
 * the texts of the later row, because Object.fromEntries keeps the last value. The pure mark lets
 * a bundler drop the call where its result isn't used, so nothing may rely on side effects of it.
 */
export const refusalTexts = /* @__PURE__ */ defineTexts(
  Object.fromEntries(refusals.map(([refusal, english, chinese]) => [keyOf(refusal), [english, chinese]])),
)

/**
 * One pattern for each row, in the same order. None has the global or sticky flag, so exec keeps
 * no position from one message to the next and the same objects can serve all calls. A
 * placeholder's name becomes the name of a group: it may occur only once in a refusal and can't
 * begin with a digit, or the RegExp constructor throws while the module loads.
 */
const patterns = /* @__PURE__ */ refusals.map(([refusal]) => {
  // Signs with a meaning in patterns must be taken literally: "(at character" becomes "\(at
  // character", where a bare parenthesis would open a group and not match the one in the message.
  // In the replacement, $& stands for the sign that was found, and String.raw keeps the backslash
  // before it. Braces are left alone, since the next step finds the placeholders by them. The
  // order matters: escaping afterwards would also break the groups which that step writes.
  const escaped = refusal.replaceAll(/[.*+?^$()|[\]\\]/g, String.raw`\$&`)
  // The row about a sign that is never closed ends as ^A "(?<sign>.+?)" is never closed \(at
  // character (?<place>.+?)\)$ and reads the sign ( and the place 1 out of: A "(" is never closed
  // (at character 1). The anchors ask for the whole message; without the last one, a lazy group at
  // the end, such as {reason}, would stop after one character. A group needs at least one
  // character and doesn't cross a line break, so a message with an empty name isn't recognised.
  return { key: keyOf(refusal), pattern: new RegExp(`^${escaped.replaceAll(/\{(\w+)\}/g, '(?<$1>.+?)')}$`) }
})

/** Why the kernel refused a change, in the reader's language. The i18n object must know `refusalTexts`. */
export function refusalText(i18n: EditorI18n, reason: unknown): string {
  // Whatever is no Error, undefined included, is looked up as an empty message. Each pattern holds
  // some literal text, so none fits it, and the call ends at failureText without a branch of its
  // own.
  const message = reason instanceof Error ? reason.message : ''
  // The first fit wins, so order counts where two rows could fit one message. A row that begins
  // with a placeholder, such as "{name} can’t be changed here: {reason}", accepts any beginning,
  // so a narrower refusal of the same shape has to stand above it in the table.
  for (const { key, pattern } of patterns) {
    // Case, the curly apostrophe in "can’t", the straight quotes around names and a final full
    // stop all count. "The password is not correct" without its full stop would fit no row, though
    // people would read it as the same refusal.
    const match = pattern.exec(message)
    // The groups are strings under the names that the refusal uses, so a text can only fill in
    // placeholders that its refusal has too. It needn't use them all: both texts for "{name}
    // wasn’t refreshed: {reason}" leave the reason out. For a refusal without placeholders, groups
    // is undefined.
    if (match) return i18n.textFor(key, match.groups)
  }
  // The thrown value itself is handed on, not the message taken from it, so that failureText can
  // still see whatever else the error carries, and values that are no Error as well.
  return failureText(i18n, reason, 'xlsx')
}
