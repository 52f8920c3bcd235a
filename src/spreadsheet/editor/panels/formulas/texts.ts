/*
 * Pairs the wording of the formula panels in two languages under shared keys: the first string is
 * English, the second Chinese. The part of a key after "xlsx." tells which panel it belongs to,
 * such as auditing or inserting functions. Words in braces, such as {count}, are places for
 * values, so both strings of a pair have to spell them alike. The keys also feed the global type
 * at the end, which is how the rest of the program knows them.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/** Texts of the panels about functions, names and formulas. */
export const formulaPanelTexts = /* @__PURE__ */ defineTexts({
  'xlsx.audit.blank': ['(empty)', '(空)'],
  'xlsx.audit.circle': ['These cells depend on each other: {addresses}', '这些单元格相互引用：{addresses}'],
  'xlsx.audit.dependents': ['Formulas that use this cell', '引用此单元格的公式'],
  'xlsx.audit.dependents.none': ['No formula uses it.', '没有公式引用它。'],
  'xlsx.audit.more': ['Only the first {count} are shown.', '仅显示前 {count} 项。'],
  'xlsx.audit.noErrors': ['No formula of this workbook shows an error.', '此工作簿中没有出错的公式。'],
  'xlsx.audit.noFormula': ['{address} holds no formula.', '{address} 不包含公式。'],
  'xlsx.audit.noWatch': [
    'Watch cells to see their values here, whichever sheet they are on.',
    '监视单元格后，无论它们位于哪个工作表，都可在此查看其值。',
  ],
  'xlsx.audit.precedents': ['Cells that the formula reads', '公式引用的单元格'],
  'xlsx.audit.precedents.none': ['It reads no other cell.', '它未引用其他单元格。'],
  'xlsx.audit.result': ['Result:', '结果：'],
  'xlsx.audit.section.cell': ['This cell', '此单元格'],
  'xlsx.audit.section.errors': ['Errors', '错误'],
  'xlsx.audit.section.watch': ['Watched cells', '监视窗口'],
  'xlsx.audit.sections': ['What to check', '审核内容'],
  'xlsx.audit.unwatch': ['Stop watching', '停止监视'],
  'xlsx.audit.watch': ['Watch {address}', '监视 {address}'],
  'xlsx.createNames.bottom': ['Bottom row', '末行'],
  'xlsx.createNames.labels': ['Take the names from', '根据以下位置的值创建名称'],
  'xlsx.createNames.left': ['Left column', '最左列'],
  'xlsx.createNames.nothing': [
    'There are no labels there that could be names. Choose another edge.',
    '所选位置没有可用作名称的标签。请选择其他边。',
  ],
  'xlsx.createNames.right': ['Right column', '最右列'],
  'xlsx.createNames.taken': [
    'Already names of other cells, and left to them: {names}',
    '已是其他单元格的名称，保持不变：{names}',
  ],
  'xlsx.createNames.top': ['Top row', '首行'],
  'xlsx.insertFunction.category': ['Category', '类别'],
  'xlsx.insertFunction.category.all': ['All', '全部'],
  'xlsx.insertFunction.category.recent': ['Used last', '常用函数'],
  'xlsx.insertFunction.none': ['No function matches.', '没有匹配的函数。'],
  'xlsx.insertFunction.search': ['Search', '搜索函数'],
  'xlsx.insertFunction.searchPlaceholder': ['What should it do?', '描述要执行的操作'],
  'xlsx.insertFunction.select': ['Functions', '选择函数'],
  'xlsx.names.add': ['Add name', '添加名称'],
  'xlsx.names.another': ['New name', '新建名称'],
  'xlsx.names.delete': ['Delete', '删除'],
  'xlsx.names.edit': ['Change name', '编辑名称'],
  'xlsx.names.formula': ['Stands for', '引用位置'],
  'xlsx.names.list': ['Names of this workbook', '此工作簿中的名称'],
  'xlsx.names.name': ['Name', '名称'],
  'xlsx.names.new': ['New name', '新建名称'],
  'xlsx.names.none': ['This workbook has no names yet.', '此工作簿尚无名称。'],
  'xlsx.names.save': ['Save name', '保存名称'],
  'xlsx.names.scope': ['Known in', '范围'],
  'xlsx.names.taken': [
    'There is a name “{name}” already. Choose another one, or change that one in the list.',
    '名称“{name}”已存在。请使用其他名称，或在列表中修改该名称。',
  ],
  'xlsx.names.workbook': ['Whole workbook', '整个工作簿'],
})

/**
 * Adds these keys to the page-wide interface by declaration merging, so other modules can add
 * theirs to the same interface without an edit here. The import at the top makes this a module,
 * which `declare global` needs. It exists for the type checker alone and leaves nothing at run
 * time.
 */
declare global {
  // The body stays empty because the members are derived from the table above. Interfaces merge
  // where type aliases would clash, so this has to stay an interface.
  interface PageTexts extends TextsOf<typeof formulaPanelTexts> {}
}
