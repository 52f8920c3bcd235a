/*
 * Holds the English and Chinese texts of selects and sliders, and adds their keys to the global
 * `PageTexts`.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

export const controlTexts = /* @__PURE__ */ defineTexts({
  'select.placeholder': ['Select', '请选择'],
  'slider.decrease': ['Decrease {label}', '减小{label}'],
  'slider.increase': ['Increase {label}', '增大{label}'],
})

declare global {
  interface PageTexts extends TextsOf<typeof controlTexts> {}
}
