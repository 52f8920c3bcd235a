/** The program whose field a citation or list of works is, and what the field holds. */
export interface CitationFieldOrigin {
  readonly manager: 'word' | 'endnote' | 'zotero' | 'mendeley'
  readonly role: 'citation' | 'bibliography' | 'data'
}

/** Codes behind "ADDIN", the longer ones first. */
const CODES: readonly (readonly [
  code: string,
  ...origin: [CitationFieldOrigin['manager'], CitationFieldOrigin['role']],
])[] = [
  ['EN.CITE.DATA', 'endnote', 'data'],
  ['EN.CITE', 'endnote', 'citation'],
  ['EN.REFLIST', 'endnote', 'bibliography'],
  ['ZOTERO_ITEM', 'zotero', 'citation'],
  ['ZOTERO_BIBL', 'zotero', 'bibliography'],
  ['CSL_CITATION', 'mendeley', 'citation'],
  ['MENDELEY BIBLIOGRAPHY', 'mendeley', 'bibliography'],
  ['PEMLO_CSL_CITATION', 'word', 'citation'],
  ['PEMLO_CSL_BIBLIOGRAPHY', 'word', 'bibliography'],
]

/** Nothing for fields that hold neither. */
export function detectCitationManagerField(instruction: string | undefined): CitationFieldOrigin | undefined {
  const text = (instruction ?? '').trim().toUpperCase().replace(/\s+/g, ' ')
  const [type] = text.split(' ', 1)
  if (type === 'CITATION') return { manager: 'word', role: 'citation' }
  if (type === 'BIBLIOGRAPHY' || type === 'PEMLO_CSL_BIBLIOGRAPHY') return { manager: 'word', role: 'bibliography' }
  if (type !== 'ADDIN') return undefined
  const rest = text.slice('ADDIN '.length)
  const found = CODES.find(([code]) => rest.startsWith(code) && !/[\w.]/.test(rest[code.length] ?? ' '))
  return found && { manager: found[1], role: found[2] }
}

/** Whether another program keeps a list of works up to date. */
export function isManagedBibliography(instruction: string | undefined): boolean {
  const origin = detectCitationManagerField(instruction)
  return origin?.role === 'bibliography' && origin.manager !== 'word'
}
