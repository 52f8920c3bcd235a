/*
 * Walks a value of unknown shape and gathers one requirement for each mix of family, weight, style
 * and language. Every record on the way may name families; each goes through one function that
 * finds or makes its entry in a shared map and adds the graphemes shown. Text passes down from a
 * record to those inside it, so a font object gets the text of the cell around it. Private-use
 * characters of symbol fonts also add the family that draws their readable form.
 */
import { splitGraphemes } from '@/text/scripts'
import type { FontResolveRequest } from './resolution'
import { readableSymbol } from './symbol-fonts'

/** A font that a document uses, with the characters it must show. */
export type FontRequirement = Omit<FontResolveRequest, 'format' | 'documentId' | 'signal'>

export interface FontRequirementOptions {
  readonly maxCharactersPerFont?: number
  /** "render" when absent. */
  readonly purpose?: FontRequirement['purpose']
  readonly defaultFamily?: string
}

type Properties = Readonly<Record<string, unknown>>

/**
 * The fonts that a document model of plain records names under `fontFamily`, `symbolFontFamily`, `bulletFontFamily`
 * and `font.family`, in the order of first use.
 */
export function collectFontRequirements(value: unknown, options: FontRequirementOptions = {}): FontRequirement[] {
  const { purpose = 'render', defaultFamily } = options
  // A negative limit counts as 0: the fonts are still listed, but without characters.
  const limit = Math.max(0, options.maxCharactersPerFont ?? Infinity)
  const uses = new Map<string, { font: FontRequirement; characters: Set<string> }>()

  const use = (family: string, record: Properties, text: string | undefined) => {
    const language = [record.language, record.alternateLanguage].find((tag) => typeof tag === 'string')
    const font: FontRequirement = {
      family: family.trim(),
      weight: record.bold === true ? 700 : 400,
      style: record.italic === true ? 'italic' : 'normal',
      ...(language !== undefined && { language }),
      purpose,
    }
    // Case doesn't split a family, so "Arial" and "ARIAL" share an entry that keeps the spelling
    // met first.
    const key = [font.family.toLowerCase(), font.weight, font.style, language].join('\0')
    let known = uses.get(key)
    if (!known) {
      known = { font, characters: new Set() }
      uses.set(key, known)
    }
    // The entry already exists here, so a font without any text is still reported.
    if (!text || known.characters.size >= limit) return
    for (const character of splitGraphemes(text)) {
      if (known.characters.size >= limit) return
      if (!/\s/.test(character)) known.characters.add(character)
    }
  }

  // Holds only the ancestors of the current node. That stops cycles, yet an object shared by two
  // places is walked in both, each time with the text inherited there.
  const path = new Set<object>()
  const walk = (node: unknown, name: string, inherited: string | undefined) => {
    if (typeof node !== 'object' || node === null || path.has(node)) return
    path.add(node)
    // Items keep the name of the array's own property, so records in an array under "font" count
    // as fonts too.
    if (Array.isArray(node)) for (const item of node) walk(item, name, inherited)
    else {
      const record = node as Properties
      // An empty string is still a string and so hides the inherited text.
      const text = [record.text, record.value].find((part) => typeof part === 'string') ?? inherited
      for (const family of [record.fontFamily, record.symbolFontFamily, record.bulletFontFamily]) {
        if (isName(family)) use(family, record, text)
      }
      for (const [family, character] of symbolUses(record)) use(family, record, character)
      if (name === 'font' && isName(record.family)) use(record.family, record, text)
      for (const [property, child] of Object.entries(record)) walk(child, property, text)
    }
    path.delete(node)
  }
  walk(value, '', undefined)
  // Comes last and adds nothing when the same face without a language is already listed.
  if (isName(defaultFamily)) use(defaultFamily, {}, undefined)

  return Array.from(uses.values(), ({ font, characters }) =>
    characters.size > 0 ? { ...font, characters: [...characters].join('') } : font,
  )
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

/** The families that draw the characters of a symbol font, with each character. */
function symbolUses(record: Properties): [family: string, character: string][] {
  const family = record.symbolFontFamily ?? record.fontFamily
  // Only the record's own text counts here, not its value or inherited text.
  if (typeof family !== 'string' || typeof record.text !== 'string' || record.math || record.fieldType) return []
  return Array.from(record.text.match(/[\uF020-\uF0FF]/g) ?? []).flatMap((character) => {
    const symbol = readableSymbol(family, character)
    return symbol ? [[symbol.family, symbol.text]] : []
  })
}
