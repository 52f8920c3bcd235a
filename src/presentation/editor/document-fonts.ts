import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, createEmbeddedFontResolver, EditorFontSession, type FontResolver } from '@/text/fonts'
import { BrowserFontRegistration, installOpenFonts } from '@/text/fonts/view'
import type { PptxElement, PptxParagraph, PptxSlide } from '../model'
import type { DeckBinding } from './deck-binding'

/** So many runs tell which fonts a presentation needs. */
const MOST_RUNS = 5000
/** Changes come in rows. */
const PAUSE = 300
const EAST_ASIAN = /[\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF]/

interface FontUse {
  readonly text: string
  readonly font: { readonly family?: string; readonly bold?: boolean; readonly italic?: boolean }
}

/** What runs without a font of their own are set in is left open. */
function fontUses(elements: readonly PptxElement[], found: FontUse[] = []): FontUse[] {
  const collect = (paragraphs: readonly PptxParagraph[]) => {
    for (const { text, fontFamily, eastAsianFontFamily, bold, italic } of paragraphs.flatMap(({ runs }) => runs)) {
      const look = { ...(bold && { bold }), ...(italic && { italic }) }
      found.push({ text, font: { ...(fontFamily && { family: fontFamily }), ...look } })
      if (eastAsianFontFamily && EAST_ASIAN.test(text))
        found.push({ text, font: { family: eastAsianFontFamily, ...look } })
    }
  }
  for (const element of elements) {
    if (element.type === 'text') collect(element.paragraphs)
    else if (element.type === 'table') element.rows.forEach(({ cells }) => cells.forEach(({ text }) => collect(text)))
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
export function useDocumentFonts(
  deck: DeckBinding,
  resolver: () => FontResolver | undefined,
  onError: (error: Error) => void,
): void {
  const { document, session } = deck
  let fonts: EditorFontSession | undefined
  let abort = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The characters that were asked for, by their font. */
  const known = new Map<string, Set<string>>()
  /** What each slide uses: only changed slides are looked at again. */
  let usesOf = new WeakMap<PptxSlide, readonly FontUse[]>()
  void installOpenFonts()

  /** Remembers the uses; true when the fonts that are there lack any of them. */
  function note(uses: readonly FontUse[]): boolean {
    let isNew = false
    for (const { text, font } of uses) {
      const key = `${font.family}|${font.bold}|${font.italic}`
      let characters = known.get(key)
      if (!characters) known.set(key, (characters = new Set()))
      const before = characters.size
      for (const character of text) characters.add(character)
      isNew ||= characters.size > before
    }
    return isNew
  }

  function dispose() {
    clearTimeout(timer)
    known.clear()
    usesOf = new WeakMap()
    abort.abort()
    fonts?.dispose()
    fonts = undefined
  }

  async function load(used: EditorFontSession) {
    const slides = document.value?.slides ?? []
    const changed = slides.filter((slide) => !usesOf.has(slide))
    for (const slide of changed) usesOf.set(slide, fontUses(slide.elements))
    const isFirst = known.size === 0
    if (!note(changed.flatMap((slide) => usesOf.get(slide)!)) && !isFirst) return
    const uses = slides.flatMap((slide) => usesOf.get(slide)!).slice(0, MOST_RUNS)
    const family = document.value?.theme?.minorFont?.latin || 'Aptos'
    const runs = uses.map(({ text, font }) => ({ text, font: { family, ...font } }))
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
  // People choose fonts, and type characters, that the presentation didn't have.
  watch(document, () => {
    clearTimeout(timer)
    timer = setTimeout(() => fonts && void load(fonts), PAUSE)
  })
  onScopeDispose(dispose)
}
