import {
  classifyScript,
  type FontSlots,
  isComplexScript,
  isEastAsianScript,
  type ScriptRun,
  type ScriptTag,
  splitScriptRuns,
} from '@/text/scripts'
import { setBoundedCacheEntry } from './bounded-cache'
import { findFontCatalogRow, type FontKind, scriptFallbackFamilies } from './catalog'
import { normalizeFontFamilyKey, unquoted } from './family-key'
import { isSymbolFontFamily, isWingdingsFamily } from './symbol-fonts'

const GENERIC_FAMILIES = new Set(['serif', 'sans-serif', 'monospace', 'system-ui', 'cursive', 'fantasy'])
const BARE_NAMES = new Set([...GENERIC_FAMILIES, '-apple-system', 'BlinkMacSystemFont'])
const GENERIC_OF_KIND: Readonly<Record<FontKind, string>> = { serif: 'serif', sans: 'sans-serif', mono: 'monospace' }

/** References to custom properties, and nothing that could end a declaration. */
const OWN_PROPERTIES = /^var\(--[\w\s,()-]+$/

/**
 * The name under which a page knows the open letters of Asian scripts and emoji, for text in which nobody has looked for
 * them.
 */
export const FURTHER_LETTERS = 'Further Letters'

const fontStackCache = new Map<string, string>()
const STACK_LIMIT = 1024

/**
 * The `font-family` of a CSS family list: each family with its replacements, then the families of the script, then
 * further letters and the generic one. Lists with custom properties come back unchanged; those with symbol fonts, whose codes other fonts would
 * show as letters, get no others. Names may come from anywhere: the answer is safe within a style text.
 */
export function expandFontFamilyStack(families: string, script: ScriptTag = 'latin'): string {
  if (families === '' || OWN_PROPERTIES.test(families) || /^(?:inherit|initial|unset)$/.test(families)) return families
  const key = `${families}\0${script}`
  const known = fontStackCache.get(key)
  if (known !== undefined) return known

  const names = splitFamilyList(families)
  if (names.some(isWingdingsFamily)) return names.map(cssFamily).join(', ')
  const kind = kindOf(names)
  // A minus among words says nothing of their letters, where the font itself is missing.
  const hasLetters = /^(?:math|symbol)$/.test(script) && !names.some(findFontCatalogRow)
  const candidates = [
    ...names.flatMap((name) => [name, ...(findFontCatalogRow(name)?.fallbacks ?? [])]),
    ...(hasLetters ? scriptFallbackFamilies('latin', kind) : []),
    ...scriptFallbackFamilies(script, kind),
  ]
  const isGeneric = (name: string) => GENERIC_FAMILIES.has(name)
  const ordered = [
    ...candidates.filter((name) => !isGeneric(name)),
    FURTHER_LETTERS,
    ...candidates.filter(isGeneric),
    GENERIC_OF_KIND[kind],
  ]
  const distinct = new Map<string, string>()
  for (const name of ordered) {
    const family = normalizeFontFamilyKey(name)
    if (!distinct.has(family)) distinct.set(family, name)
  }
  const stack = Array.from(distinct.values(), cssFamily).join(', ')
  setBoundedCacheEntry(fontStackCache, key, stack, STACK_LIMIT)
  return stack
}

/** A family as other programs get it: who doesn't have it sees letters of its kind. */
export function sharedFontFamily(families: string): string {
  const names = splitFamilyList(families)
  const isWhole = names.length === 0 || names.some((name) => GENERIC_FAMILIES.has(name) || isSymbolFontFamily(name))
  // Browsers pass over a font whose name has a word like "2" without quotes.
  const written = names.some(isOdd)
    ? names.map((name) => (isOdd(name) ? `'${name.replaceAll("'", '')}'` : name)).join(', ')
    : families
  return isWhole ? written : `${written}, ${GENERIC_OF_KIND[kindOf(names)]}`
}
const isOdd = (name: string) => name.split(/\s+/).some((word) => !/^-?[\p{L}_][\p{L}\p{M}\p{N}_-]*$/u.test(word))

/** The open families that a family needs for the other scripts of a text, each with its letters. */
export function helpingFamilies(family: string, text: string): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const character of text.match(/[^\0-\u02ff]/gu) ?? []) {
    const script = classifyScript(character)
    if (!isEastAsianScript(script) && !isComplexScript(script)) continue
    const [helper] = scriptFallbackFamilies(script, kindOf([family]))
    if (helper) found.set(helper, (found.get(helper) ?? '') + character)
  }
  return found
}

/** The names of a CSS family list, without their quotes; quoted ones may hold commas. */
export function splitFamilyList(families: string): string[] {
  const items = families.match(/\s*(?:"(?:\\[^]|[^"\\])*"?|'(?:\\[^]|[^'\\])*'?|[^,]+)/g) ?? []
  return items.map((item) => unquoted(item.trim())).filter((name) => name !== '')
}

const toldKinds = new Map<string, FontKind>()
const MOST_TOLD = 4096

/** Takes in what a document tells of its fonts. The catalog knows its own families better. */
export function learnFontKinds(kinds: Readonly<Record<string, FontKind>> = {}): void {
  for (const [family, kind] of Object.entries(kinds)) {
    setBoundedCacheEntry(toldKinds, normalizeFontFamilyKey(family), kind, MOST_TOLD)
  }
  fontStackCache.clear()
}

/** Chinese and Japanese typefaces are called by their kind, whoever makes them. */
const EAST_ASIAN_SERIF = /宋|楷|隶|行书|明[朝體体]|(?:Song|Kai)ti|(?:Source Han|CJK|Noto) Serif|Serif CJK/

function kindOf(names: readonly string[]): FontKind {
  const row = names[0] ? findFontCatalogRow(names[0]) : undefined
  const kind = row ? row.kind : toldKinds.get(normalizeFontFamilyKey(names[0] ?? ''))
  if (kind) return kind
  if (!row && EAST_ASIAN_SERIF.test(names[0] ?? '')) return 'serif'
  return names.includes('monospace') ? 'mono' : names.includes('serif') ? 'serif' : 'sans'
}

const cssFamily = (name: string): string => (BARE_NAMES.has(name) ? name : quotedFamily(name))

/**
 * The name of a font in quotes. Signs that could end the name, or the declaration where a style text is split without
 * regard to quotes, are written by their codes.
 */
export const quotedFamily = (name: string): string =>
  `"${name.replace(/[^\w .,@+\-\u0080-\uffff]/g, (sign) => `\\${sign.charCodeAt(0).toString(16)} `)}"`

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const
const DEFAULT_PREFIX = '--office-font-'

/** Custom properties that carry the fonts of a run to the elements inside it. */
export function officeFontCustomProperties(slots?: FontSlots, prefix = DEFAULT_PREFIX): Record<string, string> {
  const properties: Record<string, string> = {}
  for (const slot of SLOTS) {
    const families = slots?.[slot]
    if (families) properties[prefix + slot] = expandFontFamilyStack(families)
  }
  return properties
}

/**
 * The runs of a text with the font stack of each. A slot without a font takes what `officeFontCustomProperties` set on
 * an enclosing element.
 */
export function resolveRunFontsByScript(
  text: string,
  slots?: FontSlots,
  defaultFamily?: string,
  language?: string,
  prefix = DEFAULT_PREFIX,
  hint?: string,
): ScriptRun[] {
  const families = Object.fromEntries(
    SLOTS.map((slot) => [slot, slots?.[slot] || (!slots && defaultFamily) || propertyChain(slot, prefix)]),
  )
  return splitScriptRuns(text, families, language, defaultFamily, undefined, hint).map((run) => ({
    ...run,
    family: expandFontFamilyStack(run.family, run.script),
  }))
}

function propertyChain(slot: (typeof SLOTS)[number], prefix: string): string {
  const others = (['ascii', 'hAnsi', 'cs', 'eastAsia'] as const).filter((other) => other !== slot)
  return [slot, ...others].reduceRight((rest, name) => `var(${prefix}${name}, ${rest})`, 'inherit')
}
