/*
 * Holds the names of the chart kinds and the labels of the fields for a chart's data, each in
 * English and then Chinese. Components pass `chartTexts` to the translator and ask for a text by
 * its key.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * `useChartKinds` joins "chart.kind." and the name of a kind, so the end of such a key has to
 * match that name exactly, capitals included: pieOfPie, column3D. The numbers in braces are filled
 * in by whoever asks, and both languages need the same ones. The mark before the call lets
 * bundlers drop it where nothing uses the result.
 */
export const chartTexts = /* @__PURE__ */ defineTexts({
  'chart.kind.column': ['Columns', '柱形图'],
  'chart.kind.bar': ['Bars', '条形图'],
  'chart.kind.line': ['Lines', '折线图'],
  'chart.kind.area': ['Area', '面积图'],
  'chart.kind.pie': ['Pie', '饼图'],
  'chart.kind.doughnut': ['Doughnut', '圆环图'],
  'chart.kind.scatter': ['Scatter', '散点图'],
  'chart.kind.bubble': ['Bubbles', '气泡图'],
  'chart.kind.radar': ['Radar', '雷达图'],
  'chart.kind.stock': ['Stock prices', '股价图'],
  'chart.kind.column3D': ['3-D columns', '三维柱形图'],
  'chart.kind.bar3D': ['3-D bars', '三维条形图'],
  'chart.kind.line3D': ['3-D lines', '三维折线图'],
  'chart.kind.area3D': ['3-D area', '三维面积图'],
  'chart.kind.pie3D': ['3-D pie', '三维饼图'],
  'chart.kind.pieOfPie': ['Pie of pie', '复合饼图'],
  'chart.kind.barOfPie': ['Bar of pie', '复合条饼图'],
  'chart.kind.surface': ['Contour', '曲面图（俯视）'],
  'chart.kind.surface3D': ['Surface', '三维曲面图'],
  'chart.kind.treemap': ['Treemap', '树状图'],
  'chart.kind.sunburst': ['Sunburst', '旭日图'],
  'chart.kind.funnel': ['Funnel', '漏斗图'],
  'chart.kind.waterfall': ['Waterfall', '瀑布图'],
  'chart.kind.histogram': ['Histogram', '直方图'],
  'chart.kind.boxWhisker': ['Box and whisker', '箱形图'],
  'chart.data.title': ['Title', '标题'],
  'chart.data.kind': ['Type', '类型'],
  'chart.data.series': ['Series', '系列'],
  'chart.data.newSeries': ['Series {number}', '系列 {number}'],
  'chart.data.seriesName': ['Name of series {number}', '系列 {number} 的名称'],
  'chart.data.addSeries': ['Add series', '添加系列'],
  'chart.data.removeSeries': ['Remove series', '删除系列'],
  'chart.data.newCategory': ['Category {number}', '类别 {number}'],
  'chart.data.categoryName': ['Name of category {number}', '类别 {number} 的名称'],
  'chart.data.addCategory': ['Add category', '添加类别'],
  'chart.data.removeCategory': ['Remove category', '删除类别'],
})

/**
 * Adds these keys to the interface that all pages share, so their types follow from the object
 * above.
 */
declare global {
  interface PageTexts extends TextsOf<typeof chartTexts> {}
}
