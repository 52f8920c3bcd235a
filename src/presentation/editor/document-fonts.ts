import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration, installOpenFonts } from '@/text/fonts/view'
import type { PptxParagraph } from '../model'
import type { DeckBinding } from './deck-binding'

/** So many runs tell which fonts a presentation needs. */
const MOST_RUNS = 5000

/** Loads the fonts that the texts of a presentation name. */
export function useDocumentFonts(
  { document, session }: DeckBinding,
  resolver: () => FontResolver | undefined,
  onError: (error: Error) => void,
): void {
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
        const { text, fontFamily = family, bold, italic } = run
        if (runs.length < MOST_RUNS) runs.push({ text, font: { family: fontFamily, bold, italic } })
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
      if (!opened || !given) return
      abort = new AbortController()
      fonts = new EditorFontSession({ format: 'pptx', resolver: given, registry: new BrowserFontRegistration() })
      void load(fonts)
    },
    { immediate: true },
  )
  onScopeDispose(dispose)
}
