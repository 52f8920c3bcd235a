import { accentsOf, ChartEdit, isExtendedChart, type IsSeen, withExtendedLetters } from '@/graphics/charts'
import { type PptxChartElement, type PptxRunStyle, themeColorDigits } from '@/presentation/model'
import { readFill } from '../drawing/fill'
import { readChartMarkup } from '../read/chart'
import { channelsOf } from '../theme/color'
import type { DeckEdit } from './deck-edit'
import { plainRunStyle, scopeOfDeck } from './deck-styles'
import { type Ground, lightness, mixed, styleOnGround } from './legible'
import { inTheme } from './themed'

/** The record of a chart follows its markup. */
export function withChartMarkup(element: PptxChartElement, chartXml: string, edit: DeckEdit): PptxChartElement {
  const { externalData } = element.chart ?? {}
  const chart = readChartMarkup(chartXml, scopeOfDeck(edit.deck), edit.deck.theme)
  return { ...element, chart: externalData ? { ...chart, externalData } : chart, chartXml }
}

/** Of 255, in one of the basic colours. */
const LEAST_DIFFERENCE = 40

/** Which accents can be told from the ground of a chart: some themes have white ones. */
export function seenAccents({ chart }: PptxChartElement, slideGround: string | undefined, edit: DeckEdit): IsSeen {
  const grounds = [chart?.chartFill, slideGround, '#ffffff']
  const under = channelsOf(grounds.find((fill) => fill && lightness(fill) !== undefined)!).rgb
  const accentAt = accentsOf((name) => themeColorDigits(edit.deck.theme, name))
  return (place) => {
    const accent = accentAt(place)
    return !accent || channelsOf(accent).rgb.some((value, at) => Math.abs(value - under[at]!) > LEAST_DIFFERENCE)
  }
}

/** A chart that is new on its slide, whose letters, series and slices can be seen there. */
export function withSeenParts(element: PptxChartElement, slideGround: string | undefined, edit: DeckEdit) {
  const { chartXml } = element
  if (chartXml === undefined || isExtendedChart(chartXml)) return withReadableLetters(element, slideGround, edit)
  const chart = new ChartEdit(chartXml)
  chart.leaveLostAccents(seenAccents(element, slideGround, edit))
  const { markup } = chart
  return withReadableLetters(markup === chartXml ? element : withChartMarkup(element, markup, edit), slideGround, edit)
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
