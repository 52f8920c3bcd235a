import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration, installOpenFonts } from '@/text/fonts/view'
import type { VsdxElement, VsdxPage, VsdxTextFormat } from '../model'
import type { DrawingBinding } from './drawing-binding'

const DEFAULT_FAMILY = 'Aptos'
/** So many texts tell which fonts a drawing needs. */
const MOST_TEXTS = 5000
/** Changes come in rows. */
const PAUSE = 300

interface FontUse {
  readonly text: string
  readonly font: { readonly family: string; readonly bold?: boolean; readonly italic?: boolean }
}

const keyOf = ({ font }: FontUse) => `${font.family}|${font.bold ?? false}|${font.italic ?? false}`

function fontUses(elements: readonly VsdxElement[], found: FontUse[]): FontUse[] {
  const add = (text: string, { fontFamily = DEFAULT_FAMILY, bold, italic }: VsdxTextFormat = {}) => {
    if (found.length < MOST_TEXTS) found.push({ text, font: { family: fontFamily, bold, italic } })
  }
  for (const element of elements) {
    if (element.kind === 'image') continue
    if (element.textRuns?.length) {
      for (const run of element.textRuns) add(run.text, run.format ?? element.textFormat)
    } else if (element.text) add(element.text, element.textFormat)
    if (element.kind === 'shape' && element.children) fontUses(element.children, found)
  }
  return found
}

/** Loads the fonts that the texts of a drawing name. `onLoaded` draws the page again. */
export function useDrawingFonts(
  { pages, session }: DrawingBinding,
  resolver: () => FontResolver | undefined,
  onLoaded: () => void,
  onError: (error: Error) => void,
): void {
  let fonts: EditorFontSession | undefined
  let abort = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Fonts that were asked for, and what each page uses: only changed pages are looked at again. */
  const known = new Set<string>()
  const usesOf = new WeakMap<VsdxPage, readonly FontUse[]>()
  void installOpenFonts()

  const usesNow = () =>
    pages.value.flatMap((page) => {
      let uses = usesOf.get(page)
      if (!uses) usesOf.set(page, (uses = fontUses(page.elements, [])))
      return uses
    })

  function dispose() {
    clearTimeout(timer)
    known.clear()
    abort.abort()
    fonts?.dispose()
    fonts = undefined
  }

  async function load(used: EditorFontSession) {
    const uses = usesNow().slice(0, MOST_TEXTS)
    for (const use of uses) known.add(keyOf(use))
    try {
      await used.resolve(collectFontRequirements(uses, { defaultFamily: DEFAULT_FAMILY }), { signal: abort.signal })
      if (used === fonts) onLoaded()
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
      fonts = new EditorFontSession({ format: 'vsdx', resolver: given, registry: new BrowserFontRegistration() })
      void load(fonts)
    },
    { immediate: true },
  )
  // People choose fonts that the drawing didn't have.
  watch(pages, () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (fonts && usesNow().some((use) => !known.has(keyOf(use)))) void load(fonts)
    }, PAUSE)
  })
  onScopeDispose(dispose)
}
