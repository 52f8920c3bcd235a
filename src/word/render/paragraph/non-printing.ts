import { reactive, watch } from 'vue'

/** Which characters without a shape of their own are marked on the screen. */
export interface NonPrintingCharacters {
  /** Exactly when all others are. */
  all: boolean
  hiddenText: boolean
  paragraphMarks: boolean
  tabCharacters: boolean
  optionalHyphens: boolean
  spaces: boolean
  optionalBreaks: boolean
}

export type NonPrintingKind = Exclude<keyof NonPrintingCharacters, 'all'>

const KINDS: readonly NonPrintingKind[] = [
  'hiddenText',
  'paragraphMarks',
  'tabCharacters',
  'optionalHyphens',
  'spaces',
  'optionalBreaks',
]

export const noNonPrintingCharacters: Readonly<NonPrintingCharacters> = {
  all: false,
  hiddenText: false,
  paragraphMarks: false,
  tabCharacters: false,
  optionalHyphens: false,
  spaces: false,
  optionalBreaks: false,
}

const STORAGE_KEY = 'quarnel.docx.nonPrintingCharacters'

export function setNonPrintingOption(
  settings: Readonly<NonPrintingCharacters>,
  key: keyof NonPrintingCharacters,
  isOn: boolean,
): NonPrintingCharacters {
  const next = { ...settings }
  for (const kind of key === 'all' ? KINDS : [key]) next[kind] = isOn
  return { ...next, all: KINDS.every((kind) => next[kind]) }
}

export function summarizeNonPrinting(settings: Readonly<NonPrintingCharacters>): { all: boolean; partial: boolean } {
  const count = KINDS.filter((kind) => settings[kind]).length
  return { all: count === KINDS.length, partial: count > 0 && count < KINDS.length }
}

/** The person's choice, which stays from one opening of the editor to the next where the browser keeps anything. */
export function readNonPrintingCharacters(): NonPrintingCharacters {
  const settings = reactive({ ...noNonPrintingCharacters })
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}')
    const isOn = (key: string) => (stored as Record<string, unknown> | null)?.[key] === true
    for (const kind of KINDS) settings[kind] = isOn('all') || isOn(kind)
    settings.all = KINDS.every((kind) => settings[kind])
  } catch {
    // Without storage the marks start switched off.
  }
  watch(settings, () => {
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(settings))
    } catch {
      // The choice holds until the editor is closed.
    }
  })
  return settings
}
