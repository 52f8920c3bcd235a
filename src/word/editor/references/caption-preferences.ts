export interface CaptionNumbering {
  /** "arabic" for plain digits. */
  readonly format: string
  /** Numbers begin with the one of the chapter. */
  readonly includeChapter: boolean
  /** The level of the headings that begin a chapter. */
  readonly chapterLevel: number
  readonly separator: string
}

/** What somebody wants for the captions of all documents. */
export interface CaptionLabelPreferences {
  /** Beside the built-in ones. */
  readonly labels: readonly string[]
  /** By label. */
  readonly numbering: Readonly<Record<string, CaptionNumbering>>
}

export const USUAL_NUMBERING: CaptionNumbering = {
  format: 'arabic',
  includeChapter: false,
  chapterLevel: 1,
  separator: '-',
}
export const CAPTION_FORMATS = [
  'arabic',
  'lowerLetter',
  'upperLetter',
  'lowerRoman',
  'upperRoman',
  'chineseCounting',
  'decimalEnclosedCircle',
] as const
/** What stands between a chapter's number and the caption's, by its name in the texts. */
export const CHAPTER_SEPARATORS = { hyphen: '-', period: '.', colon: ':', emDash: '—', enDash: '–' } as const

const STORAGE_KEY = 'vornhall.word.captions'

export function readCaptionPreferences(): CaptionLabelPreferences {
  try {
    const { labels = [], numbering = {} } = JSON.parse(
      localStorage.getItem(STORAGE_KEY) ?? '{}',
    ) as Partial<CaptionLabelPreferences>
    return {
      labels: Array.isArray(labels) ? labels.filter((label) => typeof label === 'string') : [],
      numbering: Object.fromEntries(
        Object.entries(numbering).map(([label, one]) => [label, { ...USUAL_NUMBERING, ...one }]),
      ),
    }
  } catch {
    return { labels: [], numbering: {} }
  }
}

/** Where nothing can be stored, the preferences last as long as the page. */
export function writeCaptionPreferences(preferences: CaptionLabelPreferences): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(preferences))
  } catch {
    // Full or forbidden.
  }
}

/** A label is also the name of its sequence in the file, which can't hold these. */
export const isCaptionLabel = (label: string): boolean => /^[^\s"\\]+$/.test(label.trim())
