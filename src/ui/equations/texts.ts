/*
 * Holds the wording of the equation form as pairs, English first and Chinese second, under keys
 * that begin with "equation.". The table is passed through defineTexts, and its type is merged
 * into the global PageTexts, so a key added here is known to the type checker without a second
 * list.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The mark before the call lets a bundler drop the table when nothing uses it. The example needs
 * String.raw: in a plain string the backslash and f of \frac would become a form feed.
 */
export const equationFormTexts = /* @__PURE__ */ defineTexts({
  'equation.confirmOverwrite': ['Replace the equation', '替换公式'],
  'equation.displayLine': ['On a line of its own', '单独成行'],
  'equation.example': [String.raw`x^2 or \frac{a}{b}`, String.raw`x^2 或 \frac{a}{b}`],
  'equation.help': [
    'Type signs as they come: x_1 is an index, x^2 a power, {a+b}/c a fraction. Ctrl+Enter takes the equation over.',
    '按顺序输入符号：x_1 为下标，x^2 为幂，{a+b}/c 为分式。按 Ctrl+Enter 完成。',
  ],
  'equation.opaqueNotice': [
    'The equation says more than a line of text can. What you type takes its place.',
    '此公式的内容超出一行文本所能表示的范围。您输入的内容将替换它。',
  ],
  'equation.overwriteNotice': [
    'The equation has parts that can’t be typed as text. They are lost when you replace it.',
    '此公式包含无法以文本表示的内容，替换后将丢失。',
  ],
  'equation.preset.bayes': ['Bayes’ theorem', '贝叶斯定理'],
  'equation.preset.circle-area': ['Area of a circle', '圆的面积'],
  'equation.preset.derivative': ['Derivative', '导数'],
  'equation.preset.euler': ['Euler’s identity', '欧拉恒等式'],
  'equation.preset.integral': ['Integral', '定积分'],
  'equation.preset.matrix': ['Matrix', '矩阵'],
  'equation.preset.newton': ['Newton’s second law', '牛顿第二定律'],
  'equation.preset.product': ['Product', '连乘'],
  'equation.preset.pythagorean': ['Pythagorean theorem', '勾股定理'],
  'equation.preset.quadratic': ['Quadratic formula', '二次公式'],
  'equation.preset.sum': ['Sum', '求和'],
  'equation.preset.system': ['System of equations', '方程组'],
  'equation.presets': ['Ready-made equations', '常用公式'],
  'equation.previewEmpty': ['The equation appears here.', '公式将显示在此处。'],
  'equation.syntax': ['How it is typed', '输入语法'],
  'equation.text': ['Equation', '公式文本'],
})

/**
 * Merges with the interface of the same name elsewhere, and leaves nothing behind at run time.
 */
declare global {
  interface PageTexts extends TextsOf<typeof equationFormTexts> {}
}
