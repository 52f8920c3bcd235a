/*
 * Reads the instruction text of a table-of-contents field into a record that says what the field
 * lists and how. parseTocInstruction gives up on other field types, then looks up each setting by
 * its switch letter. levelRange and styleMap turn the raw arguments into levels from 1 to 9, so
 * later code needs no range checks of its own.
 */
import { FieldSwitches, parseFieldInstruction } from './instruction'

/** What a TOC field lists, and how. */
export interface TocInstruction {
  readonly kind: 'tableOfContents' | 'listOfFigures' | 'listOfTables'
  readonly captionLabel?: string
  readonly startLevel: number
  readonly endLevel: number
  /** Whether headings of these levels are listed. */
  readonly includeOutlineRange: boolean
  readonly hyperlink: boolean
  readonly styleMap: readonly { readonly style: string; readonly level: number }[]
  readonly bookmarkName?: string
  /** Which entry fields are listed; absent: none. */
  readonly entryIdentifier?: string
  readonly excludeCaptionLabel: boolean
  readonly entryStartLevel: number
  readonly entryEndLevel: number
  readonly omitPageNumberLevels?: { readonly startLevel: number; readonly endLevel: number }
  readonly pageSeparator: string
  readonly pageSequenceIdentifier?: string
  readonly sequenceSeparator: string
  readonly hidePageNumbersInWebLayout: boolean
  readonly useOutlineLevels: boolean
  readonly preserveTabs: boolean
  readonly preserveNewlines: boolean
}

const clampLevel = (level: number) => Math.max(1, Math.min(9, level))

/**
 * Text that isn't a number or a range, or is absent, gives 1 to lastByDefault. A single number is
 * both ends: "3" gives 3 to 3.
 */
function levelRange(text: string | undefined, lastByDefault: number): { startLevel: number; endLevel: number } {
  const match = /^\s*(\d+)\s*(?:-\s*(\d+)\s*)?$/.exec(text ?? '')
  if (!match) return { startLevel: 1, endLevel: lastByDefault }
  const startLevel = clampLevel(Number(match[1]))
  // The end never falls below the start or above 9: "0-12" gives 1 to 9, and "5-2" gives 5 to 5.
  return { startLevel, endLevel: Math.max(startLevel, Math.min(9, Number(match[2] ?? match[1]))) }
}

function styleMap(text: string | undefined): TocInstruction['styleMap'] {
  const parts = (text ?? '').split(',')
  const pairs: { style: string; level: number }[] = []
  // Names and levels alternate, so "Intro,1,Note,2" gives two pairs. A last name without a level
  // is left out, as is a pair whose level isn't a whole number from 1 to 9.
  for (let i = 0; i + 1 < parts.length; i += 2) {
    const [style, level] = [parts[i]!.trim(), Number(parts[i + 1])]
    if (style && Number.isInteger(level) && level >= 1 && level <= 9) pairs.push({ style, level })
  }
  return pairs
}

export function parseTocInstruction(instruction: string | undefined): TocInstruction | undefined {
  const { fieldType, tokens } = parseFieldInstruction(instruction)
  if (fieldType !== 'TOC') return undefined
  // Switches may be written without blanks between them: the token \h\z is split before each
  // backslash into \h and \z. Tokens that don't start with a backslash stay whole, so arguments
  // keep theirs.
  const switches = new FieldSwitches(
    tokens.flatMap((token) => (token.startsWith('\\') ? token.split(/(?=\\)/) : [token])),
  )
  const captionLabel = switches.argument('c') ?? switches.argument('a')
  const outline = levelRange(switches.argument('o'), 3)
  const entries = levelRange(switches.argument('l'), 9)
  const styles = styleMap(switches.argument('t'))
  const bookmarkName = switches.argument('b')
  const pageSequenceIdentifier = switches.argument('s')
  const useOutlineLevels = switches.has('u')
  // Any label but "table", in whatever case, counts as figures: "Equation" gives listOfFigures,
  // with the label itself kept in captionLabel.
  const kind =
    captionLabel === undefined
      ? 'tableOfContents'
      : captionLabel.toLowerCase() === 'table'
        ? 'listOfTables'
        : 'listOfFigures'
  // Optional keys are left out rather than set to undefined. With none of the switches o, t, f and
  // u, headings of levels 1 to 3 are listed; styles from t alone turn that range off.
  return {
    kind,
    ...(captionLabel !== undefined && { captionLabel }),
    ...outline,
    includeOutlineRange: switches.has('o') || (styles.length === 0 && !switches.has('f') && !useOutlineLevels),
    hyperlink: switches.has('h'),
    styleMap: styles,
    ...(bookmarkName !== undefined && { bookmarkName }),
    ...(switches.has('f') && { entryIdentifier: switches.argument('f') ?? 'C' }),
    excludeCaptionLabel: switches.has('a'),
    entryStartLevel: entries.startLevel,
    entryEndLevel: entries.endLevel,
    ...(switches.has('n') && { omitPageNumberLevels: levelRange(switches.argument('n'), 9) }),
    pageSeparator: switches.argument('p') ?? '\t',
    ...(pageSequenceIdentifier !== undefined && { pageSequenceIdentifier }),
    sequenceSeparator: switches.argument('d') ?? '-',
    hidePageNumbersInWebLayout: switches.has('z'),
    useOutlineLevels,
    preserveTabs: switches.has('w'),
    preserveNewlines: switches.has('x'),
  }
}
