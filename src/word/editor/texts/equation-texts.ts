/*
 * Pairs each key of the equation tools with an English and a Chinese wording, in that order. The
 * editor's text index picks one language from the result and merges it with the other catalogs by
 * key. It merges the shared equation form texts before these, so a key defined in both takes the
 * wording given here.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The order inside a pair decides the language: `equation.apply` reads "Apply" under en-US and
 * "应用" under zh-CN. Swapping the two would still compile as strings but show the wrong language.
 * The pure mark lets a bundler drop the call when nothing uses its result.
 */
export const equationTexts = /* @__PURE__ */ defineTexts({
  'docx.tabs.equation': ['Equation', '公式'],
  'equation.apply': ['Apply', '应用'],
  'equation.display': ['On a line of its own', '独占一行'],
  'equation.edit': ['Edit as text', '以文本编辑'],
  'equation.editTitle': ['Edit the equation', '编辑公式'],
  'equation.empty': ['Empty equation', '空白公式'],
  'equation.fromText': ['Type it as text…', '以文本输入…'],
  'equation.insert': ['Insert', '插入'],
  'equation.insertTitle': ['Insert an equation', '插入公式'],
  'equation.linear': ['Show as text', '显示为线性文本'],
  'equation.matrix': ['Matrix', '矩阵'],
  'equation.matrix.deleteColumn': ['Delete the column', '删除列'],
  'equation.matrix.deleteRow': ['Delete the row', '删除行'],
  'equation.matrix.insertColumn': ['Column to the right', '在右侧插入列'],
  'equation.matrix.insertRow': ['Row below', '在下方插入行'],
  'equation.opaqueHint': [
    "Parts of this equation can't be shown as text. They are lost when you change it here.",
    '此公式的部分内容无法以文本表示，在此修改后将丢失。',
  ],
  'equation.structures': ['Structures', '结构'],
  'equation.template.accent': ['Accent', '重音符号'],
  'equation.template.cases': ['Cases', '分情况'],
  'equation.template.equationArray': ['Several lines', '多行公式'],
  'equation.template.fraction': ['Fraction', '分式'],
  'equation.template.function': ['Function', '函数'],
  'equation.template.integral': ['Integral', '积分'],
  'equation.template.limit': ['Limit', '极限'],
  'equation.template.matrix2x2': ['Matrix', '矩阵'],
  'equation.template.overbar': ['Bar above', '顶线'],
  'equation.template.overbrace': ['Brace above', '上大括号'],
  'equation.template.parentheses': ['Brackets', '括号'],
  'equation.template.product': ['Product', '连乘'],
  'equation.template.radical': ['Root', '根式'],
  'equation.template.subscript': ['Subscript', '下标'],
  'equation.template.subsuperscript': ['Subscript and superscript', '上标和下标'],
  'equation.template.sum': ['Sum', '求和'],
  'equation.template.superscript': ['Superscript', '上标'],
  'equation.template.underbar': ['Bar below', '底线'],
  'equation.template.underbrace': ['Brace below', '下大括号'],
  'equation.title': ['Equation', '公式'],
  'equation.tools': ['Equation', '公式'],
})

/**
 * Merges these keys into the global `PageTexts` by type alone, with no effect at run time.
 */
declare global {
  interface PageTexts extends TextsOf<typeof equationTexts> {}
}
