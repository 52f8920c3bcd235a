/*
 * Writes the bibliography entry of a source in one of several citation styles, as stretches of
 * plain and italic text. The source is normalized first, then the function of the chosen style
 * returns its pieces in order, and neighbours of the same type are merged into segments. Each
 * style picks its punctuation by the kind of source, with a default for the kinds it doesn't name.
 * Unknown fields are empty strings, and the small helpers drop these together with the separators
 * around them. A source without any content skips all this and gets a fixed placeholder.
 */
import { ENGLISH_MONTHS } from '@/text/numbers'
import {
  type CitationDay,
  type CitationEntryView,
  type CitationPerson,
  type CitationSource,
  citationYear,
  isEmptyCitationItem,
  NO_DATE,
  normalizeCitationSource,
} from './source'

/** A stretch of an entry's text. */
export interface BibliographySegment {
  readonly text: string
  readonly italic?: true
}

/**
 * Empty strings and false are dropped later, so a style can write `volume && …` for a part that
 * may be missing.
 */
type Piece = string | false | BibliographySegment

/**
 * Gives false for an empty text, so that no empty italic segment arises.
 */
const i = (text: string): Piece => text !== '' && { text, italic: true }
/**
 * Skips empty parts along with their separator: a city without a publisher gives just the city,
 * with no colon behind it.
 */
const joined = (separator: string, ...parts: readonly (string | false | undefined)[]) =>
  parts.filter(Boolean).join(separator)

/** Pieces in the same type are one segment. */
function segments(pieces: readonly Piece[]): BibliographySegment[] {
  const out: BibliographySegment[] = []
  for (const piece of pieces) {
    if (!piece) continue
    const one = typeof piece === 'string' ? { text: piece } : piece
    const last = out.at(-1)
    // Plain pieces have no `italic` at all, so undefined equals undefined and they merge, too. The
    // last segment is replaced by a copy, which leaves the pieces themselves unchanged.
    if (last && last.italic === one.italic) out[out.length - 1] = { ...last, text: last.text + one.text }
    else out.push(one)
  }
  return out
}

// Names

const initialsOf = ({ first, middle }: CitationPerson): string =>
  [first, ...middle.split(' ')]
    .filter(Boolean)
    .map((name) => `${[...name][0]!.toUpperCase()}.`)
    .join(' ')

/**
 * A literal name, as of an organization, is taken as it is in all four forms; otherwise this one
 * gives "First Middle Last".
 */
const direct = (person: CitationPerson) =>
  person.literal ?? joined(' ', joined(' ', person.first, person.middle), person.last)
/**
 * Gives "Last, First Middle", or just the last name, without a comma, where no other is known.
 */
const inverted = (person: CitationPerson) =>
  person.literal ?? joined(', ', person.last, joined(' ', person.first, person.middle))
/**
 * Gives "Last, F. M."; each middle name has its own initial.
 */
const invertedInitials = (person: CitationPerson) => person.literal ?? joined(', ', person.last, initialsOf(person))
const initialsFirst = (person: CitationPerson) => person.literal ?? joined(' ', initialsOf(person), person.last)

/**
 * Three names give "A, B and C", or "A, B, and C" with the serial comma. That flag has no effect
 * on two names, whose separator is given apart: ", " makes "A, and B".
 */
function list(names: readonly string[], hasSerialComma: boolean, pairSeparator = ' '): string {
  if (names.length < 2) return names[0] ?? ''
  if (names.length === 2) return `${names[0]}${pairSeparator}and ${names[1]}`
  return `${names.slice(0, -1).join(', ')}${hasSerialComma ? ',' : ''} and ${names.at(-1)}`
}

/**
 * Only the first person is turned round: "Last, First" and then "First Last".
 */
const firstInverted = (persons: readonly CitationPerson[]) =>
  persons.map((person, index) => (index === 0 ? inverted(person) : direct(person)))

/**
 * What stands before the sign differs by style: ", " gives "A, & B" and " " gives "A & B". With
 * three names, the earlier ones are joined by commas in both.
 */
const ampersand = (names: readonly string[], before: string): string =>
  names.length < 2 ? (names[0] ?? '') : `${names.slice(0, -1).join(', ')}${before}& ${names.at(-1)}`

/**
 * From four persons on, only the first is named. `all` is a function so that the full list is
 * built only when it is used.
 */
const others = (persons: readonly CitationPerson[], name: typeof inverted, all: () => string): string =>
  persons.length > 3 ? `${name(persons[0]!)}, et al.` : all()

// Dates

const monthOf = ({ month }: CitationDay) => (month === undefined ? '' : (ENGLISH_MONTHS[month - 1] ?? ''))
const dayText = ({ day }: CitationDay) => (day === undefined ? '' : String(day))
const yearText = ({ year }: CitationDay) => (year === undefined ? '' : String(year))
/**
 * Months count from 1. One that is missing or not in the list becomes empty, and then only the day
 * remains.
 */
const monthDay = (date: CitationDay) => joined(' ', monthOf(date), dayText(date))
const longDate = (date: CitationDay) => joined(', ', monthDay(date), yearText(date))
const dayFirst = (date: CitationDay) => joined(' ', dayText(date), monthOf(date), yearText(date))

/** Nothing stays nothing. */
const endStop = (text: string) => (text === '' || text.endsWith('.') ? text : `${text}.`)
/** A text with what belongs around it; nothing where there is none. */
const around = (before: string, text: string, behind = '') => (text === '' ? '' : before + text + behind)
/**
 * The separator stands only between a known city and a known publisher, so callers can test the
 * whole for being empty.
 */
const place = ({ city, publisher }: CitationEntryView, separator = ': ') => joined(separator, city, publisher)
/**
 * Puts the marks around the text as it is. Callers pass the stop or comma with the title, so that
 * it stands inside the quotes.
 */
const quoted = (text: string) => `"${text}"`

type Formatter = (entry: CitationEntryView) => readonly Piece[]

/**
 * Without authors the entry begins with the year in brackets, as `joined` leaves no space before
 * it.
 */
function apa(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, issued, accessed } = entry
  const names = persons.map(invertedInitials)
  const authors = ampersand(names, ', ')
  const year = citationYear(entry) || NO_DATE
  const head = joined(' ', authors, `(${year}). `)
  const at = place(entry)
  switch (kind) {
    // The italics cover the container and the volume but not the issue: a volume 12 with issue 3
    // ends in an italic "12" and a plain "(3)".
    case 'journal':
      return [
        head + title + '. ',
        i(container + (volume && `, ${volume}`)),
        issue && `(${issue})`,
        pages && `, ${pages}`,
        '.',
      ]
    case 'section':
      return [`${head}${title}. In `, i(container), pages && ` (pp. ${pages})`, '. ', at && `${at}.`]
    case 'conference':
      return [`${head}${title}. `, i(container), pages && ` (pp. ${pages})`, '. ', at && `${at}.`]
    // This kind doesn't use `head`, since its brackets can hold the month and day after the year.
    // The day is left out when no month is known.
    case 'web':
      return [
        joined(' ', authors, `(${joined(', ', year, issued.month !== undefined && monthDay(issued))}). `),
        i(title),
        '. ',
        `Retrieved ${joined(', ', longDate(accessed), `from ${container && `${container}: `}${url}`)}`,
      ]
    default:
      return [head, i(`${title}.`), at && ` ${at}.`]
  }
}

/**
 * `endStop` adds no second stop to names that end in an initial or to a year text that already has
 * one. Two authors get a comma before "and", because the first is inverted.
 */
function chicago(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, issued, accessed } = entry
  const year = endStop(citationYear(entry) || NO_DATE)
  const head = `${joined(' ', endStop(list(firstInverted(persons), true, ', ')), year)} `
  const at = place(entry)
  switch (kind) {
    case 'journal':
      return [
        `${head}${quoted(`${title}.`)} `,
        i(container),
        volume && ` ${volume}`,
        issue && ` (${issue})`,
        pages && `: ${pages}`,
        '.',
      ]
    case 'section':
      return [`${head}${quoted(`${title}.`)} In `, i(container), pages && `, ${pages}`, '. ', at && `${at}.`]
    // Unlike in a section, the pages come last here, after the place, each part with its own stop.
    case 'conference':
      return [`${head}${quoted(`${title}.`)} `, i(`${container}.`), at && ` ${at}.`, pages && ` ${pages}.`]
    case 'web':
      return [
        head,
        i(`${title}.`),
        around(' ', monthDay(issued), '.'),
        around(' Accessed ', longDate(accessed), '.'),
        url && ` ${url}.`,
      ]
    default:
      return [head, i(`${title}.`), at && ` ${at}.`]
  }
}

/**
 * A missing year isn't replaced here, so authors and year may both be empty; `around` then leaves
 * out the space as well. The colon of the place follows a no-break space, which keeps it on the
 * line of the city.
 */
function gb7714(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, issued, accessed } = entry
  const authors = others(persons, inverted, () => list(persons.map(inverted), false))
  const year = citationYear(entry)
  const head = around('', joined(' ', endStop(authors), endStop(year)), ' ')
  const at = joined(', ', place(entry, '\u00A0: '), year)
  switch (kind) {
    // The title goes before the authors here and for a conference, while the other kinds begin
    // with the authors.
    case 'journal':
      return [
        i(`${title}. `),
        head,
        joined(', ', issue, year, container, volume && `Vol. ${volume}`, pages && `pp. ${pages}`),
        '.',
      ]
    case 'conference':
      return [i(`${title}. `), head, at && `${at}. `, `${container}.`, pages && ` pp. ${pages}.`]
    case 'web':
      return [
        `${head}${title}. `,
        i(`${container}. `),
        joined(' ', '[Online]', endStop(longDate(issued)), around('[Cited: ', longDate(accessed), '.]'), endStop(url)),
      ]
    case 'section':
      return [`${head}${title}. `, i(`${container}. `), endStop(joined(', ', at, pages && `pp. ${pages}`))]
    default:
      return [head, i(`${title}. `), endStop(at)]
  }
}

/**
 * Doesn't use `others`, which would put a comma before "et al."; here four or more names give
 * "Last, F. et al.".
 */
function harvard(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, accessed } = entry
  const names = persons.map(invertedInitials)
  const authors = names.length > 3 ? `${names[0]} et al.` : ampersand(names, ' ')
  const head = `${endStop(joined(', ', authors, citationYear(entry) || NO_DATE))} `
  const at = place(entry)
  // In a journal, volume 12 with issue 3 reads "12(3)", but without an issue it reads "Volume 12".
  switch (kind) {
    case 'journal':
      return [
        `${head}${title}. `,
        i(`${container}, `),
        issue ? `${volume}(${issue})` : volume && `Volume ${volume}`,
        pages && `, pp. ${pages}`,
        '.',
      ]
    case 'section':
      return [`${head}${title}. In: `, i(`${container}. `), endStop(joined(', ', at, pages && `pp. ${pages}`))]
    case 'conference':
      return [head, i(`${title}. `), endStop(joined(', ', place(entry, ', '), pages && `pp. ${pages}`))]
    // The text contains line breaks, so whoever shows these segments has to keep them.
    case 'web':
      return [
        head,
        i(`${title}. `),
        `[Online] \nAvailable at: ${url}`,
        around('\n[Accessed ', dayFirst(accessed), '].'),
      ]
    // The mark after the title depends on what follows: a comma before a place, a stop without
    // one. `endStop` keeps an empty place empty.
    case 'report':
      return [head, i(at ? `${title}, ` : `${title}.`), endStop(at)]
    default:
      return [head, i(`${title}. `), endStop(at)]
  }
}

/**
 * Initials come before the last names, and the title's comma stands inside the quotes. The year
 * belongs to the closing details, where a missing one simply drops out.
 */
function ieee(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, city, publisher, issued, accessed } = entry
  const authors = list(persons.map(initialsFirst), false)
  const year = citationYear(entry)
  const start = `${joined(', ', authors, quoted(`${title},`))} `
  switch (kind) {
    case 'journal':
      return [
        start,
        i(`${container}, `),
        joined(', ', volume && `vol. ${volume}`, issue && `no. ${issue}`, pages && `pp. ${pages}`, year),
        '. ',
      ]
    case 'section':
      return [
        `${start}in `,
        i(container),
        around(', ', joined(', ', city, publisher, year, pages && `pp. ${pages}`)),
        '.',
      ]
    case 'conference':
      return [`${start}in `, i(container), around(', ', joined(', ', city, year)), '. ']
    case 'web':
      return [
        start,
        joined(
          ' ',
          endStop(dayFirst(issued)),
          '[Online].',
          url && `Available: ${url}.`,
          around('[Accessed ', dayFirst(accessed), '].'),
        ),
      ]
    case 'report':
      return [start, endStop(joined(', ', publisher, city, year))]
    // Built without `start`, since the title has no quotes here.
    default:
      return [`${joined(', ', authors, title, place(entry), year)}. `]
  }
}

/**
 * Up to three persons are listed, the first one inverted; more are shortened to the first. Without
 * any, `around` drops the space too, and the entry begins with its title.
 */
function mla(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, issued, accessed } = entry
  const head = around('', endStop(others(persons, inverted, () => list(firstInverted(persons), false))), ' ')
  const year = citationYear(entry) || NO_DATE
  const at = endStop(joined(', ', place(entry), year))
  switch (kind) {
    // Volume 12 and issue 3 read "12.3". The issue hangs on the volume and isn't shown without
    // one.
    case 'journal':
      return [
        `${head}${quoted(`${title}.`)} `,
        i(container),
        volume && ` ${volume}${issue && `.${issue}`}`,
        ` (${year})`,
        pages && `: ${pages}`,
        '.',
      ]
    case 'section':
    case 'conference':
      return [`${head}${quoted(`${title}.`)} `, i(container), `. ${at}`, pages && ` ${pages}.`]
    // A missing date of publication is marked as such, whereas a missing date of access is left
    // out.
    case 'web':
      return [
        head,
        i(title),
        `. ${joined(' ', endStop(dayFirst(issued) || NO_DATE), endStop(dayFirst(accessed)))}`,
        url && ` <${url}>.`,
      ]
    default:
      return [head, i(title), `. ${at}`]
  }
}

/**
 * Names are shortened as in `mla`, but a full list has the serial comma, and two names have a
 * comma before "and".
 */
function turabian(entry: CitationEntryView): readonly Piece[] {
  const { kind, persons, title, container, volume, issue, pages, url, issued, accessed } = entry
  const head = around('', endStop(others(persons, inverted, () => list(firstInverted(persons), true, ', '))), ' ')
  const year = citationYear(entry) || NO_DATE
  const at = endStop(joined(', ', place(entry), year))
  switch (kind) {
    case 'journal':
      return [
        `${head}${quoted(`${title}.`)} `,
        i(container),
        volume && ` ${volume}`,
        issue && `, no. ${issue}`,
        ` (${year})`,
        pages && `: ${pages}`,
        '.',
      ]
    // The stop before the place is written here because neither the container nor the pages bring
    // one; for a conference it is part of the italic container.
    case 'section':
      return [`${head}${quoted(`${title}.`)} In `, i(container), pages && `, ${pages}`, `. ${at}`]
    case 'conference':
      return [`${head}${quoted(`${title}.`)} `, i(`${container}.`), ` ${at}`, pages && ` ${pages}.`]
    case 'web':
      return [
        head,
        i(`${title}.`),
        ` ${endStop(longDate(issued) || NO_DATE)}`,
        url && ` ${url}`,
        around(' (accessed ', longDate(accessed), ').'),
      ]
    default:
      return [head, i(`${title}.`), ` ${at}`]
  }
}

/**
 * The keys are the style ids that callers pass, so renaming a function here changes an id.
 */
const formatters: Readonly<Record<string, Formatter>> = { apa, chicago, gb7714, harvard, ieee, mla, turabian }

/** Gives a source's entry in each style. */
export const bibliographyFormatters: Readonly<Record<string, (entry: CitationEntryView) => BibliographySegment[]>> =
  Object.fromEntries(Object.entries(formatters).map(([id, format]) => [id, (entry) => segments(format(entry))]))

/** What stands for a source of which nothing is known yet. */
export const citationPlaceholderTexts: Readonly<Record<string, string | undefined>> = {
  apa: '(n.d.).',
  chicago: 'n.d.',
  harvard: 'Anon., n.d. s.l.:s.n.',
  ieee: '',
  mla: 'n.d.',
  turabian: 'n.d.',
}

/** The entry of a source; an unknown style counts as APA. */
export function formatBibliographyEntry(styleId: string, source: CitationSource): BibliographySegment[] {
  const id = styleId in bibliographyFormatters ? styleId : 'apa'
  // Only a source with some content is normalized and formatted; an empty one would leave bare
  // punctuation.
  if (!isEmptyCitationItem(source)) return bibliographyFormatters[id]!(normalizeCitationSource(source))
  // A style without a placeholder, such as gb7714, falls back to the source's id. The empty one of
  // ieee is kept by `??` and gives no segments at all.
  const text = citationPlaceholderTexts[id] ?? source.id
  return text === '' ? [] : [{ text }]
}
