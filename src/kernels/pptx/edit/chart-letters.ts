import { ChartEdit, isExtendedChart, withExtendedLetters } from '@/graphics/charts'
import type { PptxChartElement, PptxRunStyle } from '@/presentation/model'
import { readFill } from '../drawing/fill'
import { readChartMarkup } from '../read/chart'
import type { DeckEdit } from './deck-edit'
import { plainRunStyle, scopeOfDeck } from './deck-styles'
import { type Ground, mixed, styleOnGround } from './legible'
import { inTheme } from './themed'

/** The record of a chart follows its markup. */
export function withChartMarkup(element: PptxChartElement, chartXml: string, edit: DeckEdit): PptxChartElement {
  const { externalData } = element.chart ?? {}
  const chart = readChartMarkup(chartXml, scopeOfDeck(edit.deck), edit.deck.theme)
  return { ...element, chart: externalData ? { ...chart, externalData } : chart, chartXml }
}

/**
 * A chart in letters that can be read on its own ground, or else that of its slide, with faint lines behind it: in those
 * that it has where they aren't lost there, else in dark or light ones. `usual` is for letters that follow the theme.
 */
export function withReadableLetters(
  element: PptxChartElement,
  slideGround: Ground | undefined,
  edit: DeckEdit,
  usual?: string,
): PptxChartElement {
  const { chartPath, chartXml } = element
  const original = chartPath === undefined ? undefined : edit.loadPart?.(chartPath)
  const source = chartXml ?? original
  if (!source) return element
  const { theme } = edit.deck
  const scope = scopeOfDeck(edit.deck)
  const common = { color: inTheme(plainRunStyle(edit.deck).color!, theme) }
  const ground = element.chart?.chartFill ?? slideGround
  const under = typeof ground === 'string' ? ground : ground?.[0]
  const legible = (color: string) => styleOnGround<PptxRunStyle>({ color }, ground, theme).color!
  const letters = usual === undefined ? legible(common.color) : inTheme(usual, theme)
  const painted = (choose: Parameters<ChartEdit['paintOver']>[0]) => {
    if (isExtendedChart(source)) return withExtendedLetters(source, choose(undefined, 'letters'))
    const chart = new ChartEdit(source)
    chart.paintOver(choose)
    return chart.markup
  }
  const markup = painted((wanted, part) => {
    if (part === 'lines') return letters === common.color || !under ? undefined : mixed(letters, under, 0.15)
    const color = readFill(wanted, scope)?.color
    const seen = color === undefined ? letters : legible(color)
    return seen === (color ?? common.color) ? undefined : seen
  })
  if (markup === source) return element
  const next = withChartMarkup(element, markup, edit)
  if (markup !== original) return next
  const { chartXml: _, ...unchanged } = next
  return unchanged
}
