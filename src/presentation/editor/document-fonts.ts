import { collectFontRequirements, createEmbeddedFontResolver, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration } from '@/text/fonts/view'
import { chartFontUses, type DocumentProps, type FontUse, useDocumentFonts } from '@/ui/document'
import type { PptxChartElement, PptxElement, PptxParagraph } from '../model'
import { wholeFamilyOf } from '../render'
import type { DeckBinding } from './deck-binding'

const EAST_ASIAN = /[\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF]/

function usesOfChart({ chart }: PptxChartElement): FontUse[] {
  if (!chart) return []
  const { title, axes = {}, series } = chart
  return chartFontUses(
    [title, ...Object.values(axes).map((axis) => axis.title), ...series.map(({ name }) => name)],
    chart,
  )
}

/** What runs without a font of their own are set in is left open. */
function fontUses(elements: readonly PptxElement[], found: FontUse[] = []): FontUse[] {
  const collect = (paragraphs: readonly PptxParagraph[]) => {
    for (const { text, fontFamily, eastAsianFontFamily, bold, italic } of paragraphs.flatMap(({ runs }) => runs)) {
      const look = { ...(bold && { bold }), ...(italic && { italic }) }
      found.push({ text, font: { ...(fontFamily && { family: fontFamily }), ...look } })
      const whole = fontFamily && wholeFamilyOf(fontFamily)
      if (whole) found.push({ text, font: { ...look, family: whole.family, ...(whole.bold && { bold: true }) } })
      if (eastAsianFontFamily && EAST_ASIAN.test(text))
        found.push({ text, font: { family: eastAsianFontFamily, ...look } })
    }
  }
  for (const element of elements) {
    if (element.type === 'text') collect(element.paragraphs)
    else if (element.type === 'table') element.rows.forEach(({ cells }) => cells.forEach(({ text }) => collect(text)))
    else if (element.type === 'chart') found.push(...usesOfChart(element))
    else if (element.type === 'diagram') fontUses(element.diagramDrawingElements ?? [], found)
  }
  return found
}

/** The host's fonts, and those that the presentation brings along. */
export function deckFontResolver({ document, session }: DeckBinding, host?: FontResolver): FontResolver | undefined {
  const { properties } = document.value ?? {}
  const { value: live } = session
  if (!live || !properties?.presentation?.embeddedFonts?.length) return host
  const loadPartBytes = (path: string) => {
    const { bytes } = live.readResource({ path }) ?? {}
    return bytes && Uint8Array.from(bytes)
  }
  return createEmbeddedFontResolver({ properties, loadPartBytes }, host)
}

/** Loads the fonts that the texts of a presentation name. */
export function useDeckFonts(deck: DeckBinding, props: DocumentProps, onError: (error: Error) => void): void {
  const { document, session } = deck
  useDocumentFonts({
    format: 'pptx',
    session: () => session.value,
    props,
    withOwn: (host) => deckFontResolver(deck, host),
    defaultFamily: () => document.value?.theme?.minorFont?.latin || 'Aptos',
    parts: () => document.value?.slides ?? [],
    usesOf: (slide) => fontUses(slide.elements),
    onError,
  })
}

/**
 * Loads the font that texts are about to get, so that they can be measured in it at once, or those that they have: the
 * texts of the presentation, unless there are others.
 */
export async function bringDeckFont(
  deck: DeckBinding,
  host: FontResolver | undefined,
  family: string | undefined,
  elements: readonly PptxElement[] = (deck.document.value?.slides ?? []).flatMap((slide) => slide.elements),
): Promise<void> {
  const resolver = deckFontResolver(deck, host)
  if (!resolver) return
  const fonts = new EditorFontSession({ format: 'pptx', resolver, registry: new BrowserFontRegistration() })
  const uses = fontUses(elements).map(({ text, font }) => ({ text, font: { ...font, ...(family && { family }) } }))
  await fonts.resolve(collectFontRequirements(uses))
  // The faces stay until the texts have them.
  fonts.dispose()
}
