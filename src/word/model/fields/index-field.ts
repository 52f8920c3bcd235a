/*
 * Reads the codes of XE and INDEX fields, writes INDEX codes, and turns entries with their pages
 * into the rows of an index. Both parsers take type and tokens from parseFieldInstruction and fill
 * in defaults, so that buildIndexEntries can compare and join without checking for gaps. That
 * function sifts the occurrences, gathers them in a tree of entries and subentries, then walks the
 * sorted tree and appends rows to one shared array. formatIndexPages writes the pages and
 * references of each tree node along the way.
 */
import { FieldSwitches, parseFieldInstruction } from './instruction'

/** Index entries (XE fields) and the index that an INDEX field makes of them. */

export interface IndexEntryInstruction {
  readonly main: string
  readonly subEntries: readonly string[]
  readonly crossReference?: string
  readonly pageRangeBookmark?: string
  readonly boldPageNumber: boolean
  readonly italicPageNumber: boolean
  readonly identifier: string
  /** The reading by which the entry is sorted. */
  readonly yomi?: string
}

export function parseIndexEntryInstruction(instruction: string | undefined): IndexEntryInstruction | undefined {
  const { fieldType, target, tokens } = parseFieldInstruction(instruction)
  if (fieldType !== 'XE' || target === undefined) return undefined
  // Splitting comes before unescaping, or an escaped colon would part the entry too:
  // `Fruit:Apple\:Red` gives the main entry "Fruit" and the subentry "Apple:Red".
  const [main = '', ...rest] = target.split(/(?<!\\):/).map((piece) => piece.replaceAll('\\:', ':').trim())
  const switches = new FieldSwitches(tokens)
  const [crossReference, pageRangeBookmark, yomi] = ['t', 'r', 'y'].map((letter) => switches.argument(letter))
  return {
    main,
    subEntries: rest.filter((piece) => piece !== ''),
    ...(crossReference !== undefined && { crossReference }),
    ...(pageRangeBookmark !== undefined && { pageRangeBookmark }),
    boldPageNumber: switches.has('b'),
    italicPageNumber: switches.has('i'),
    identifier: switches.argument('f') ?? 'C',
    ...(yomi !== undefined && { yomi }),
  }
}

export interface IndexInstruction {
  readonly bookmark?: string
  readonly columns: number
  readonly sequenceSeparator: string
  readonly entryPageSeparator: string
  readonly identifier: string
  readonly pageRangeSeparator: string
  /** Present when letters stand over their entries. */
  readonly headingFormat?: string
  readonly crossReferenceSeparator: string
  readonly pageListSeparator: string
  readonly letterRange?: { readonly start: string; readonly end: string }
  readonly runIn: boolean
  readonly pageSequenceIdentifier?: string
  readonly useYomi: boolean
  readonly languageId?: string
  readonly sortOrder?: 'stroke' | 'pinyin'
}

const MAX_COLUMNS = 4

export function parseIndexInstruction(instruction: string | undefined): IndexInstruction | undefined {
  const { fieldType, tokens } = parseFieldInstruction(instruction)
  if (fieldType !== 'INDEX') return undefined
  const switches = new FieldSwitches(tokens)
  // A missing switch gives NaN, which fails the integer check below and leaves 1 column. A number
  // out of range isn't clamped here: 5 also becomes 1, while buildIndexInstruction turns 5 into 4.
  const columns = Number(switches.argument('c'))
  // Takes one character on either side of the hyphen, as in "a-m" or "A - M". Anything else leaves
  // the index without a letter range.
  const letters = /^\s*(\S)\s*-\s*(\S)\s*$/u.exec(switches.argument('p') ?? '')
  const order = switches.argument('o')?.toUpperCase()
  const [bookmark, pageSequenceIdentifier, languageId] = ['b', 's', 'z'].map((letter) => switches.argument(letter))
  // A bare \h has no argument and yields an empty headingFormat, which still asks for headings.
  // Test this field against undefined and not for truth, or such headings vanish.
  return {
    ...(bookmark !== undefined && { bookmark }),
    columns: Number.isInteger(columns) && columns >= 1 && columns <= MAX_COLUMNS ? columns : 1,
    sequenceSeparator: switches.argument('d') ?? '-',
    entryPageSeparator: switches.argument('e') ?? '\t',
    identifier: switches.argument('f') ?? 'C',
    pageRangeSeparator: switches.argument('g') ?? '-',
    ...(switches.has('h') && { headingFormat: switches.argument('h') ?? '' }),
    crossReferenceSeparator: switches.argument('k') ?? '. ',
    pageListSeparator: switches.argument('l') ?? ', ',
    ...(letters && { letterRange: { start: letters[1]!, end: letters[2]! } }),
    runIn: switches.has('r'),
    ...(pageSequenceIdentifier !== undefined && { pageSequenceIdentifier }),
    useYomi: switches.has('y'),
    ...(languageId !== undefined && { languageId }),
    ...(order === 'S' && { sortOrder: 'stroke' as const }),
    ...(order === 'P' && { sortOrder: 'pinyin' as const }),
  }
}

export type IndexOptions = Partial<IndexInstruction> & { readonly includeHeadings?: boolean }

/** The code of an INDEX field; switches that say what holds anyway are left out. */
export function buildIndexInstruction(options: IndexOptions): string {
  const switches: string[] = []
  // Quotes are dropped from values because the tokenizer knows no escaping inside quotes: one
  // within a value would end the argument early.
  const add = (letter: string, value?: string) =>
    switches.push(value === undefined ? `\\${letter}` : `\\${letter} "${value.replaceAll('"', '')}"`)
  const columns = Math.max(1, Math.min(MAX_COLUMNS, Math.trunc(options.columns ?? 1)))
  const { entryPageSeparator, identifier, letterRange, sortOrder } = options
  if (options.runIn) add('r')
  if (entryPageSeparator !== undefined && entryPageSeparator !== '\t') add('e', entryPageSeparator)
  if (columns > 1) add('c', String(columns))
  // includeHeadings decides here. A headingFormat on its own writes no switch, so options taken
  // from parseIndexInstruction need includeHeadings set as well to keep their headings.
  if (options.includeHeadings) add('h', options.headingFormat ?? 'A')
  if (options.bookmark) add('b', options.bookmark)
  if (options.sequenceSeparator !== undefined) add('d', options.sequenceSeparator)
  if (identifier && identifier !== 'C') add('f', identifier)
  if (options.pageRangeSeparator !== undefined) add('g', options.pageRangeSeparator)
  if (options.crossReferenceSeparator !== undefined) add('k', options.crossReferenceSeparator)
  if (options.pageListSeparator !== undefined) add('l', options.pageListSeparator)
  if (letterRange) add('p', `${letterRange.start}-${letterRange.end}`)
  if (options.pageSequenceIdentifier) add('s', options.pageSequenceIdentifier)
  if (options.useYomi) add('y')
  if (sortOrder) add('o', sortOrder === 'stroke' ? 'S' : 'P')
  if (options.languageId) add('z', options.languageId)
  // Without switches the template leaves two spaces after INDEX; collapsing them gives " INDEX ".
  return ` INDEX ${switches.join(' ')} `.replace(/\s+/g, ' ')
}

/** An entry at its place. Pages count from wherever the caller's page numbers do. */
export interface IndexOccurrence {
  readonly entry: IndexEntryInstruction
  /** False keeps it out of the index. */
  readonly inScope?: boolean
  readonly page: number
  /** What the page is called where that isn't its number, such as "iv" or "2-5". */
  readonly pageLabel?: string
  /**
   * Where present, it takes the place of page and pageLabel, both in sorting and in what is
   * written. The caller has to supply it: the entry's pageRangeBookmark isn't looked up when rows
   * are built.
   */
  readonly pageRange?: { readonly start: number; readonly end: number }
}

export interface IndexRow {
  /** 0 for a letter over its entries, else 1 to 9. */
  readonly level: number
  readonly text: string
  /** And what it refers to. */
  readonly pages: string
  /** False where it only refers to other entries. */
  readonly hasPages: boolean
  readonly heading: boolean
  readonly boldPages: boolean
  readonly italicPages: boolean
}

/**
 * One entry or subentry while the index is gathered. The array and the map are filled in place as
 * occurrences arrive. A node may have no occurrences of its own: "Fruit:Apple" alone creates
 * "Fruit" merely as a parent, whose row then has empty pages and hasPages false.
 */
interface IndexTreeNode {
  readonly text: string
  readonly sortKey: string
  readonly occurrences: IndexOccurrence[]
  readonly children: Map<string, IndexTreeNode>
}

/** The letter under which a text stands: its first letter or digit in capitals, without accents. */
export function indexHeadingLetter(text: string): string {
  // NFD splits an accented letter into its base and a combining mark, so "Élan" yields "E".
  // Leading punctuation is passed over, and a text without letters or digits gives an empty
  // string.
  const first = /[\p{L}\p{N}]/u.exec(text.normalize('NFD'))?.[0] ?? ''
  return first.toLocaleUpperCase()
}

function isInRange(letter: string, { start, end }: { readonly start: string; readonly end: string }): boolean {
  // The bounds are brought into the same form as the letter, so "a-m" and "A-M" mean the same
  // range. Both ends belong to it; an empty letter never does.
  const [from, to] = [indexHeadingLetter(start), indexHeadingLetter(end)]
  return letter !== '' && letter.localeCompare(from) >= 0 && letter.localeCompare(to) <= 0
}

/** A heading's text: the letter in place of the format's own one. */
const headingText = (format: string, letter: string) =>
  /[a-z]/i.test(format)
    ? format.replace(/[a-z]/i, (sample) => (sample === 'a' ? letter.toLocaleLowerCase() : letter))
    : letter

export function buildIndexEntries(
  occurrences: readonly IndexOccurrence[],
  options: IndexInstruction,
  compare: (a: string, b: string) => number = new Intl.Collator().compare,
): IndexRow[] {
  const roots = new Map<string, IndexTreeNode>()
  for (const occurrence of occurrences) {
    const { entry } = occurrence
    // An occurrence without inScope counts as in scope. Identifiers are compared as written, so
    // "c" and "C" belong to different indexes.
    if (occurrence.inScope === false || entry.identifier !== options.identifier) continue
    // An empty reading falls back to the main text, hence || and not ??. The reading sorts the
    // main entry alone; subentries sort by their own text.
    const sortKey = (options.useYomi ? entry.yomi : undefined) || entry.main
    if (options.letterRange && !isInRange(indexHeadingLetter(sortKey), options.letterRange)) continue
    let node = nodeOf(roots, entry.main, sortKey)
    for (const text of entry.subEntries) node = nodeOf(node.children, text, text)
    node.occurrences.push(occurrence)
  }
  const rows: IndexRow[] = []
  let lastLetter = ''
  for (const node of sorted(roots, compare)) {
    const letter = indexHeadingLetter(node.sortKey)
    // Compares with the last heading written, so it relies on the sort to bring equal letters
    // together; a compare function that scatters them repeats headings. An entry without a letter
    // gets no heading and leaves lastLetter as it was.
    if (options.headingFormat !== undefined && letter && letter !== lastLetter) {
      const text = headingText(options.headingFormat, letter)
      rows.push({ level: 0, text, pages: '', hasPages: false, heading: true, boldPages: false, italicPages: false })
      lastLetter = letter
    }
    appendIndexRows(rows, node, 1, options, compare)
  }
  return rows
}

function nodeOf(nodes: Map<string, IndexTreeNode>, text: string, sortKey: string): IndexTreeNode {
  // Entries that differ in case alone share a node, and the first one met sets its text and sort
  // key: after "Apple", a later "apple" adds its page to the "Apple" row.
  const key = text.toLocaleLowerCase()
  let node = nodes.get(key)
  if (!node) nodes.set(key, (node = { text, sortKey, occurrences: [], children: new Map() }))
  return node
}

/**
 * Sorts a copy, and stably: entries with equal sort keys stay in the order in which they were
 * first met.
 */
const sorted = (nodes: ReadonlyMap<string, IndexTreeNode>, compare: (a: string, b: string) => number) =>
  [...nodes.values()].sort((a, b) => compare(a.sortKey, b.sortKey))

/**
 * Writes the parent before its children, depth first. Depth keeps counting below the ninth level,
 * but the rows there all say 9.
 */
function appendIndexRows(
  rows: IndexRow[],
  node: IndexTreeNode,
  depth: number,
  options: IndexInstruction,
  compare: (a: string, b: string) => number,
): void {
  // One bold or italic occurrence marks the whole page list of the row, since a row holds its
  // pages as a single text.
  rows.push({
    level: Math.min(9, depth),
    text: node.text,
    pages: formatIndexPages(node.occurrences, options),
    hasPages: node.occurrences.some(({ entry }) => entry.crossReference === undefined),
    heading: false,
    boldPages: node.occurrences.some(({ entry }) => entry.boldPageNumber),
    italicPages: node.occurrences.some(({ entry }) => entry.italicPageNumber),
  })
  for (const child of sorted(node.children, compare)) appendIndexRows(rows, child, depth + 1, options, compare)
}

/** The pages of one entry, each once, then what it refers to instead. */
export function formatIndexPages(occurrences: readonly IndexOccurrence[], options: IndexInstruction): string {
  const firstPage = ({ page, pageRange }: IndexOccurrence) => pageRange?.start ?? page
  // Sorting goes by page number before labels are put in, as "iv" or "2-5" would not sort properly
  // as text. The filter makes a new array first, so the caller's occurrences keep their order.
  const pages = occurrences
    .filter(({ entry }) => entry.crossReference === undefined)
    .sort((a, b) => firstPage(a) - firstPage(b))
    .map(({ page, pageLabel = String(page), pageRange }) =>
      pageRange ? `${pageRange.start}${options.pageRangeSeparator}${pageRange.end}` : pageLabel,
    )
  const references = occurrences.flatMap(({ entry }) => entry.crossReference ?? [])
  // The separator stands before each reference unless the text is still empty: pages 3, 7 and 3
  // with "See Pears" give "3, 7. See Pears" by default, and without pages just "See Pears".
  return [...new Set(references)].reduce(
    (text, reference) => (text ? text + options.crossReferenceSeparator + reference : reference),
    [...new Set(pages)].join(options.pageListSeparator),
  )
}
