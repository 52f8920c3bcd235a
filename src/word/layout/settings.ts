import type { WordDocument, WordTableStyle } from '@/word/model'

/** What a document asks of its whole layout. Rules deep inside of a step read it here instead of taking it along. */
export interface LayoutSettings {
  /** 15 since Word 2013; absent when the document names none. Each rule says what absence means to it. */
  readonly compatibilityMode?: number
  readonly automaticHyphenation: boolean
  readonly defaultEastAsianLanguage?: string
  /** The language by which ideographs are read where the text names none. */
  readonly ideographLanguage?: string
  /** An endnote's id to the label of its reference. */
  readonly endnoteLabels?: ReadonlyMap<string, string>
  /** A footnote's id to what is as wide as the label of its reference. */
  readonly footnoteLabels?: ReadonlyMap<string, string>
  /** Points. */
  readonly defaultTabStop: number
  readonly noHtmlParagraphAutoSpacing: boolean
  readonly characterSpacingControl?: string
  readonly contextualSpacingInTables: boolean
  /** Spaces between Korean words are half as wide as a letter. */
  readonly balancesSpaces: boolean
  /** The text of a list item goes to the next tab stop, even behind its indent. */
  readonly ignoresIndentAsNumberingTab: boolean
  readonly tableStyles?: readonly WordTableStyle[]
}

const NONE: LayoutSettings = {
  automaticHyphenation: false,
  defaultTabStop: 36,
  noHtmlParagraphAutoSpacing: false,
  contextualSpacingInTables: true,
  balancesSpaces: false,
  ignoresIndentAsNumberingTab: false,
}

let current = NONE

/** Those of the layout step that runs now. */
export const layoutSettings = (): LayoutSettings => current

/** The mode that documents without one were written for. */
export const compatibilityModeOr12 = (): number => current.compatibilityMode ?? 12

export type DocumentSettings = NonNullable<WordDocument['settings']>

type SourceFacts = Pick<LayoutSettings, 'endnoteLabels' | 'footnoteLabels' | 'tableStyles'>

/** Runs a step with the document's settings. Such a step must not wait for anything. */
export function withLayoutSettings<Result>(
  settings: DocumentSettings | undefined,
  step: () => Result,
  facts: SourceFacts = {},
): Result {
  const previous = current
  current = settingsOf(settings ?? NO_SETTINGS, facts)
  try {
    return step()
  } finally {
    current = previous
  }
}

/** Settings with the East Asian language that the document's letters show. */
export type DrawnSettings = DocumentSettings & { readonly __layoutSeenLanguage?: string }

/** The language by which ideographs are read where the text names none. */
export const ideographLanguage = ({ eastAsianLanguage, __layoutSeenLanguage }: DrawnSettings): string | undefined =>
  __layoutSeenLanguage ?? eastAsianLanguage

const NO_SETTINGS: DocumentSettings = {}
interface Variant {
  readonly facts: SourceFacts
  readonly settings: LayoutSettings
}
const variants = new WeakMap<DocumentSettings, readonly Variant[]>()
/** Pages and their layout ask with different facts in turns. */
const MOST_VARIANTS = 4

/** The same record as long as nothing changes: measurements are kept by it. */
function settingsOf(settings: DocumentSettings, facts: SourceFacts): LayoutSettings {
  const all = variants.get(settings) ?? []
  const names = ['endnoteLabels', 'footnoteLabels', 'tableStyles'] as const satisfies readonly (keyof SourceFacts)[]
  const known = all.find((one) => names.every((name) => one.facts[name] === facts[name]))
  if (known) return known.settings
  const read = readSettings(settings, facts)
  variants.set(settings, [{ facts, settings: read }, ...all.slice(0, MOST_VARIANTS - 1)])
  return read
}

function readSettings(settings: DocumentSettings, facts: SourceFacts): LayoutSettings {
  const given = settings as Readonly<Record<string, unknown>>
  const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)
  const mode = typeof given.compatibilityMode === 'number' ? given.compatibilityMode : undefined
  const control = text(given.characterSpacingControl)
  const language = text(given.eastAsianLanguage)
  const ideographs = ideographLanguage(settings)
  return {
    ...facts,
    ...(mode !== undefined && { compatibilityMode: mode }),
    ...(control && { characterSpacingControl: control }),
    ...(language && { defaultEastAsianLanguage: language }),
    ...(ideographs && { ideographLanguage: ideographs }),
    automaticHyphenation: given.__autoHyphenation === true,
    defaultTabStop: typeof given.defaultTabStopPt === 'number' ? given.defaultTabStopPt : 36,
    noHtmlParagraphAutoSpacing: given.doNotUseHTMLParagraphAutoSpacing === true,
    balancesSpaces: given.balanceSingleByteDoubleByteWidth === true,
    ignoresIndentAsNumberingTab: given.doNotUseIndentAsNumberingTabStop === true,
    contextualSpacingInTables: (mode ?? 12) >= 15 || given.allowSpaceOfSameStyleInTable !== true,
  }
}
