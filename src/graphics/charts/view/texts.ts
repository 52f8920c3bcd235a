import { defineTexts } from '@/ui/base'

export const chartTexts = /* @__PURE__ */ defineTexts({
  'chart.editTitle': ['Chart title', '图表标题'],
  'chart.unsupported': ['This kind of chart can’t be shown yet.', '暂时无法显示此类图表。'],
})
