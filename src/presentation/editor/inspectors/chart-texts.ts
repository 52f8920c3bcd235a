/*
 * Holds the words for formatting a chart, each key with its English text first and its Chinese
 * text second. The table is both the source of the texts and, through its type, the source of the
 * keys that the page's texts are known to have.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Names in braces, such as {series} and {count}, are places for values and must be spelled the
 * same in both languages. The mark before the call lets bundlers drop the table where nothing uses
 * it.
 */
export const chartTexts = /* @__PURE__ */ defineTexts({
  'pptx.chartFormat.title': ['Title', '标题'],
  'pptx.chartFormat.type': ['Type', '类型'],
  'pptx.chartFormat.grouping': ['Arrangement', '排列方式'],
  'pptx.chartFormat.grouping.clustered': ['Side by side', '簇状'],
  'pptx.chartFormat.grouping.standard': ['One over another', '标准'],
  'pptx.chartFormat.grouping.stacked': ['Stacked', '堆积'],
  'pptx.chartFormat.grouping.percentStacked': ['Stacked to 100 %', '百分比堆积'],
  'pptx.chartFormat.varyColors': ['Each point in a colour', '按数据点着色'],
  'pptx.chartFormat.data': ['Data', '数据'],
  'pptx.chartFormat.summary': ['{series} series of {categories} values', '{series} 个系列，每个 {categories} 个值'],
  'pptx.chartFormat.invalid': ['{count} cells aren’t numbers', '{count} 个单元格不是数字'],
  'pptx.chartFormat.applyData': ['Apply Data', '应用数据'],
  'pptx.chartFormat.editData': ['As a table…', '以表格编辑…'],
  'pptx.chartFormat.turnData': ['Swap rows and columns', '交换行和列'],
  'pptx.chartFormat.values': ['Value axis', '数值轴'],
  'pptx.chartFormat.categories': ['Category axis', '类别轴'],
  'pptx.chartFormat.axisTitle': ['Axis title', '坐标轴标题'],
  'pptx.chartFormat.min': ['Minimum', '最小值'],
  'pptx.chartFormat.max': ['Maximum', '最大值'],
  'pptx.chartFormat.majorUnit': ['Step', '主要单位'],
  'pptx.chartFormat.numberFormat': ['Numbers', '数字格式'],
  'pptx.chartFormat.automatic': ['Automatic', '自动'],
  'pptx.chartFormat.gridlines': ['Gridlines', '网格线'],
  'pptx.chartFormat.minorGridlines': ['Finer gridlines', '次要网格线'],
})

/**
 * Interfaces of the same name merge, so this adds the chart's keys to the global ones. It exists
 * for type checking only and leaves nothing at run time.
 */
declare global {
  interface PageTexts extends TextsOf<typeof chartTexts> {}
}
