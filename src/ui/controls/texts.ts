import { defineTexts } from '@/ui/base'

export const controlTexts = /* @__PURE__ */ defineTexts({
  'select.placeholder': ['Select', '请选择'],
  'slider.decrease': ['Decrease {label}', '减小{label}'],
  'slider.increase': ['Increase {label}', '增大{label}'],
})
