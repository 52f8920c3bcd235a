import type { HeaderFooter } from '../../session'

export interface PageNoteFacts {
  /** From 1. */
  readonly page: number
  readonly pages: number
  readonly sheet: string
  readonly file: string
  readonly date: string
  readonly time: string
}

/** What stands at the left, in the middle and at the right of a page's edge. */
export interface PageNote {
  readonly left: string
  readonly center: string
  readonly right: string
}

const FIELDS: Readonly<Record<string, (facts: PageNoteFacts) => string>> = {
  P: ({ page }) => String(page),
  N: ({ pages }) => String(pages),
  D: ({ date }) => date,
  T: ({ time }) => time,
  F: ({ file }) => file,
  A: ({ sheet }) => sheet,
  '&': () => '&',
}
const SECTIONS: Readonly<Record<string, keyof PageNote>> = { L: 'left', C: 'center', R: 'right' }

/** Reads the format's codes; those for fonts, colours, paths and pictures are left out. */
export function readPageNote(codes: string, facts: PageNoteFacts): PageNote {
  const note = { left: '', center: '', right: '' }
  let section: keyof PageNote = 'center'
  for (const [, code, text] of codes.matchAll(/&("[^"]*"|K[\dA-F+-]{6}|\d{1,3}|.)|([^&]+)/gis)) {
    const letter = code?.toUpperCase() ?? ''
    section = SECTIONS[letter] ?? section
    note[section] += text ?? FIELDS[letter]?.(facts) ?? ''
  }
  return note
}

/** The codes for a page's upper or lower edge: first and even pages may have their own. */
export function pageNoteCodes(settings: HeaderFooter, edge: 'Header' | 'Footer', page: number): string {
  if (settings.differentFirst && page === 1) return settings[`first${edge}`] ?? ''
  if (settings.differentOddEven && page % 2 === 0) return settings[`even${edge}`] ?? ''
  return settings[`odd${edge}`] ?? ''
}
