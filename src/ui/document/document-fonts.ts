import { onScopeDispose, watch } from 'vue'
import { collectFontRequirements, EditorFontSession, type FontResolver, helpingFamilies } from '@/text/fonts'
import { BrowserFontRegistration, installOpenFonts } from '@/text/fonts/view'
import type { DocumentProps } from './document-props'
import { asError } from './open-document'

/** Changes come in rows. */
const PAUSE = 300

export interface FontUse {
  readonly text: string
  /** Without a family, the document's default font. */
  readonly font?: { readonly family?: string; readonly bold?: boolean; readonly italic?: boolean }
}

/** Any of the fonts that a chart's look names may have to show any of its texts. Titles are bold unless it says otherwise. */
export function chartFontUses(texts: readonly (string | undefined)[], look: unknown): FontUse[] {
  const text = texts.join('')
  const named = collectFontRequirements(look).map(({ family, weight, style }) => ({
    family,
    bold: weight === 700,
    italic: style === 'italic',
  }))
  return [{}, { bold: true }, ...named].map((font) => ({ text, font }))
}

const helpersOf = ({ text, font }: FontUse): FontUse[] =>
  Array.from(helpingFamilies(font?.family ?? '', text), ([family, letters]) => ({
    text: letters,
    font: { ...font, family },
  }))

export interface DocumentFontsOptions<Part extends object> {
  readonly format: 'pptx' | 'vsdx' | 'xlsx'
  /** Another one begins anew. */
  readonly session: () => unknown
  /** The host's fonts, and for which document they are asked. */
  readonly props: Pick<DocumentProps, 'fontResolver' | 'documentId'>
  /** Adds the fonts that the open document brings along. */
  readonly withOwn?: (host: FontResolver | undefined) => FontResolver | undefined
  readonly defaultFamily: () => string
  /** What holds the texts, like pages or rows. A part that has changed is another object. */
  readonly parts: () => readonly Part[]
  readonly usesOf: (part: Part) => readonly FontUse[]
  /** Texts may have other widths than before. */
  readonly onLoaded?: () => void
  readonly onError: (error: Error) => void
}

interface KnownFont {
  readonly characters: Set<string>
  /** Those that brought new characters. */
  readonly uses: FontUse[]
}

/** Loads the fonts that a document's texts are set in, and more when people choose others or type new characters. */
export function useDocumentFonts<Part extends object>(options: DocumentFontsOptions<Part>): void {
  const { format, props, parts, usesOf, onLoaded, onError } = options
  let fonts: EditorFontSession | undefined
  let abort = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const known = new Map<string, KnownFont>()
  let seen = new WeakSet<Part>()
  let defaultFamily = ''
  void installOpenFonts()

  function begin(session?: EditorFontSession) {
    clearTimeout(timer)
    abort.abort()
    abort = new AbortController()
    fonts?.dispose()
    fonts = session
    known.clear()
    seen = new WeakSet()
  }

  /** Everything that is set in fonts which lack any of the characters. */
  function unmet(uses: readonly FontUse[]): FontUse[] {
    const lacking = new Set<KnownFont>()
    for (const { text, font } of uses) {
      const use = { text, font: { ...font, family: font?.family || defaultFamily } }
      const key = `${use.font.family}|${use.font.bold === true}|${use.font.italic === true}`
      const entry = known.get(key) ?? { characters: new Set(), uses: [] }
      const before = entry.characters.size
      for (const character of text) entry.characters.add(character)
      if (known.has(key) && entry.characters.size === before) continue
      known.set(key, entry)
      entry.uses.push(use)
      lacking.add(entry)
    }
    return Array.from(lacking, (entry) => entry.uses).flat()
  }

  async function load(): Promise<void> {
    const used = fonts
    if (!used) return
    const family = options.defaultFamily()
    if (family !== defaultFamily) seen = new WeakSet()
    defaultFamily = family
    const changed = parts().filter((part) => !seen.has(part))
    for (const part of changed) seen.add(part)
    const own = unmet([{ text: '' }, ...changed.flatMap(usesOf)])
    if (own.length === 0) return
    const lacking = [...own, ...unmet(own.flatMap(helpersOf))]
    try {
      await used.resolve(collectFontRequirements(lacking), { signal: abort.signal })
      if (used === fonts) onLoaded?.()
    } catch (error) {
      const isOver = used !== fonts || (error instanceof Error && error.name === 'AbortError')
      if (!isOver) onError(asError(error))
    }
  }

  watch(
    [options.session, () => props.fontResolver],
    ([session, host]) => {
      const resolver = session ? (options.withOwn ? options.withOwn(host) : host) : undefined
      const { documentId } = props
      const registry = new BrowserFontRegistration()
      begin(resolver && new EditorFontSession({ format, ...(documentId && { documentId }), resolver, registry }))
      void load()
    },
    { immediate: true },
  )
  watch(parts, () => {
    clearTimeout(timer)
    timer = setTimeout(load, PAUSE)
  })
  if (onLoaded) {
    document.fonts.addEventListener('loadingdone', onLoaded)
    onScopeDispose(() => document.fonts.removeEventListener('loadingdone', onLoaded))
  }
  onScopeDispose(begin)
}
