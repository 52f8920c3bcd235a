import { ChartEdit, hasOwnLetters, isExtendedChart } from '@/graphics/charts'
import { cssOfChannels } from '@/graphics/colour'
import type { PptxChartElement } from '@/presentation/model'
import { readChartMarkup } from '../read/chart'
import { channelsOf } from '../theme/color'
import type { DeckEdit } from './deck-edit'
import { plainRunStyle, scopeOfDeck } from './deck-styles'
import { styleOnGround } from './legible'
import { inTheme } from './themed'

/** The record of a chart follows its markup. */
export function withChartMarkup(element: PptxChartElement, chartXml: string, edit: DeckEdit): PptxChartElement {
  const { externalData } = element.chart ?? {}
  const chart = readChartMarkup(chartXml, scopeOfDeck(edit.deck), edit.deck.theme)
  return { ...element, chart: externalData ? { ...chart, externalData } : chart, chartXml }
}

/**
 * A chart in letters that can be read on the ground that its slide has of its own, with faint lines behind it. Without a
 * colour it follows the theme.
 */
export function withChartLetters(
  element: PptxChartElement,
  color: string | undefined,
  ground: string | undefined,
  edit: DeckEdit,
): PptxChartElement {
  const source = element.chartXml ?? (element.chartPath && edit.loadPart?.(element.chartPath))
  if (!source || isExtendedChart(source)) return element
  const chart = new ChartEdit(source)
  if (color === undefined) chart.followTheme()
  else {
    const letters = inTheme(color, edit.deck.theme)
    chart.setTextColor(letters)
    if (ground?.startsWith('#')) chart.setGridlineColor(mixed(letters, ground, 0.15))
  }
  return withChartMarkup(element, chart.markup, edit)
}

/** A chart whose letters follow the theme, in others where its own ground, or else that of its slide, would hide them. */
export function withReadableLetters(
  element: PptxChartElement,
  slideGround: string | undefined,
  edit: DeckEdit,
): PptxChartElement {
  const source = element.chartXml ?? (element.chartPath && edit.loadPart?.(element.chartPath))
  const usual = plainRunStyle(edit.deck)
  const ground = element.chart?.chartFill ?? slideGround
  const { color } = styleOnGround(usual, ground, edit.deck.theme)
  if (color === usual.color || !source || hasOwnLetters(source)) return element
  return withChartLetters(element, color, ground, edit)
}

/** So much of one colour in another. */
function mixed(color: string, other: string, share: number): string {
  const [one, under] = [channelsOf(color).rgb, channelsOf(other).rgb]
  const [red, green, blue] = one.map((value, index) => value * share + under[index]! * (1 - share))
  return cssOfChannels({ rgb: [red!, green!, blue!], alpha: 1 })
}
