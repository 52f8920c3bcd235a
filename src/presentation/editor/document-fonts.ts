import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, createEmbeddedFontResolver, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration, installOpenFonts } from '@/text/fonts/view'
import type { PptxParagraph } from '../model'
import type { DeckBinding } from './deck-binding'

/** So many runs tell which fonts a presentation needs. */
const MOST_RUNS = 5000
const EAST_ASIAN = /[\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF]/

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
export function useDocumentFonts(
  deck: DeckBinding,
  resolver: () => FontResolver | undefined,
  onError: (error: Error) => void,
): void {
  const { document, session } = deck
  let fonts: EditorFontSession | undefined
  let abort = new AbortController()
  void installOpenFonts()

  function dispose() {
    abort.abort()
    fonts?.dispose()
    fonts = undefined
  }

  async function load(used: EditorFontSession) {
    const { slides = [], theme } = document.value ?? {}
    const family = theme?.minorFont?.latin || 'Aptos'
    const runs: { text: string; font: object }[] = []
    const collect = (paragraphs: readonly PptxParagraph[]) => {
      for (const run of paragraphs.flatMap((paragraph) => paragraph.runs)) {
        const { text, fontFamily = family, eastAsianFontFamily, bold, italic } = run
        if (runs.length >= MOST_RUNS) continue
        runs.push({ text, font: { family: fontFamily, bold, italic } })
        if (eastAsianFontFamily && EAST_ASIAN.test(text))
          runs.push({ text, font: { family: eastAsianFontFamily, bold, italic } })
      }
    }
    for (const element of slides.flatMap(({ elements }) => elements)) {
      if (element.type === 'text') collect(element.paragraphs)
      else if (element.type === 'table') element.rows.forEach(({ cells }) => cells.forEach(({ text }) => collect(text)))
    }
    try {
      await used.resolve(collectFontRequirements(runs, { defaultFamily: family }), { signal: abort.signal })
    } catch (error) {
      const isOver = used !== fonts || (error instanceof Error && error.name === 'AbortError')
      if (!isOver) onError(error instanceof Error ? error : new Error(String(error)))
    }
  }

  watch(
    [session, resolver],
    ([opened, given]) => {
      dispose()
      const chosen = opened && deckFontResolver(deck, given)
      if (!chosen) return
      abort = new AbortController()
      fonts = new EditorFontSession({ format: 'pptx', resolver: chosen, registry: new BrowserFontRegistration() })
      void load(fonts)
    },
    { immediate: true },
  )
  onScopeDispose(dispose)
}
