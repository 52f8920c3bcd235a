/*
 * Turns the kinds of charts that can be made into choices with an icon and a translated label.
 * `made` builds on `label`, which can also name a single kind, such as that of an open chart.
 */
import { computed, type ComputedRef } from 'vue'
import { type IconName, useEditorI18n } from '@/ui/base'
import { type ChartKind, MADE_CHART_KINDS } from '../kinds'
import { chartTexts } from './texts'

/**
 * Kinds that aren't listed, such as column or treemap, get the icon of columns.
 */
const ICONS: Readonly<Record<string, IconName>> = {
  bar: 'chart-bar',
  bar3D: 'chart-bar',
  line: 'chart-line',
  line3D: 'chart-line',
  stock: 'chart-line',
  area: 'chart-area',
  area3D: 'chart-area',
  surface: 'chart-area',
  surface3D: 'chart-area',
  pie: 'chart-pie',
  pie3D: 'chart-pie',
  pieOfPie: 'chart-pie',
  barOfPie: 'chart-pie',
  doughnut: 'chart-doughnut',
  scatter: 'chart-scatter',
  bubble: 'chart-scatter',
  radar: 'chart-radar',
}

/** Kinds of charts as menus and fields offer them. The id is the kind's name. */
export function useChartKinds(): {
  readonly made: ComputedRef<{ id: string; icon: IconName; label: string }[]>
  readonly label: (kind: ChartKind | undefined, unknown?: string) => string
} {
  const i18n = useEditorI18n(chartTexts)
  // `i18n.value` is read at each call rather than once, so labels made inside `made` are computed
  // again when it changes. Without a kind, the caller's own text is returned, or an empty one.
  const label = (kind: ChartKind | undefined, unknown = '') =>
    kind ? i18n.value.t(`chart.kind.${kind.name}`) : unknown
  return {
    made: computed(() =>
      MADE_CHART_KINDS.map((kind) => ({ id: kind.name, icon: ICONS[kind.name] ?? 'chart-column', label: label(kind) })),
    ),
    label,
  }
}
