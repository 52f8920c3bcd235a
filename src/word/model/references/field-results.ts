/*
 * Works out what fields show from a single reading of the document. The constructor walks the
 * paragraphs in order to count sequences and note where fields and headings stand, then walks the
 * bookmarks for their places and notes. After that, `of` mostly looks things up in these maps and
 * applies the letter case the instruction wishes. An instance therefore describes the document it
 * was given, and a changed one needs a new instance.
 */
import { formatListNumber } from '@/text/numerals'
import type { ParagraphBlock, ParagraphNumbering } from '../records/block'
import type { WordDocument } from '../records/document'
import { documentPropertyName } from '../document-properties'
import {
  fieldTypeOf,
  formulaOf,
  parseFieldInstruction,
  parseSeqInstruction,
  type SequenceNumberFormat,
} from '../fields'
import type { FieldNode } from '../records/inline'
import { headingLevelOf } from '../structure'
import { OBJECT_CHARACTER, paragraphText } from '../text/text'
import { paragraphsOf, walkInlineNodes } from '../text/walk'
import { bookmarkTexts, sideBookmarkTexts, walkDocumentBookmarks } from './bookmark'
import { withBoxedCaptions } from './boxed-captions'
import { noteNumbers } from './note-numbers'
import { TableFormulas } from './table-formulas'

export interface FieldResult {
  readonly text: string
  /** What the field points to is gone. */
  readonly missing?: boolean
}

const MISSING: FieldResult = { text: 'Error! Reference source not found.', missing: true }

/** Names of number formats as lists have them, where they differ. */
const LIST_FORMATS: Readonly<Partial<Record<SequenceNumberFormat, string>>> = { arabic: 'decimal' }

/**
 * Field types that name their property themselves, while DOCPROPERTY takes it from its target.
 * Other types that resultOf doesn't handle get no result.
 */
const PROPERTIES: Readonly<Record<string, string>> = {
  TITLE: 'Title',
  AUTHOR: 'Author',
  SUBJECT: 'Subject',
  KEYWORDS: 'Keywords',
  COMMENTS: 'Comments',
  LASTSAVEDBY: 'LastSavedBy',
}

/** How a field wishes its letters, whatever stands where they come from. */
const CASES: readonly (readonly [RegExp, (text: string) => string])[] = [
  [/\\\*\s*Upper\b/i, (text) => text.toUpperCase()],
  [/\\\*\s*Lower\b/i, (text) => text.toLowerCase()],
  [/\\\*\s*FirstCap\b/i, (text) => text.replace(/\p{L}/u, (letter) => letter.toUpperCase())],
  [/\\\*\s*Caps\b/i, (text) => text.replace(/(?<![\p{L}\p{N}'’])\p{L}/gu, (letter) => letter.toUpperCase())],
]

/**
 * `order` is the paragraph's index in reading order. It is compared to tell above from below, and
 * numberOf cuts the list of paragraphs with it.
 */
interface Place {
  readonly paragraph: ParagraphBlock
  readonly order: number
}

/** A number without the words that its list puts around it: "Chapter 2." says 2. */
export function numberAlone({ marker, levelText = '%1' }: ParagraphNumbering): string {
  // The pattern reaches from the first placeholder to the last, so what lies between them stays in
  // the number. "Chapter %1." leaves "Chapter " before and "." after, which turns "Chapter 2."
  // into "2"; "%1.%2" leaves nothing on either side, and "2.3" stays whole.
  const [before = '', after = ''] = levelText.split(/%\d(?:.*%\d)?/s)
  const start = marker.startsWith(before) ? before.length : 0
  return marker.slice(start, marker.endsWith(after) ? marker.length - after.length : undefined).trim()
}

/** What the fields of a document show, as far as that follows from its text. Pages and dates keep what they have. */
export class FieldResults {
  private readonly places = new Map<string, Place>()
  /** By their names in small letters, for case means nothing there. */
  private readonly bookmarks = new Map<string, Place>()
  /**
   * The number of the last numbered note in a bookmark, by the bookmark's name in small letters.
   */
  private readonly notes = new Map<string, string | undefined>()
  private readonly headings: (Place & { readonly level: number })[] = []
  private readonly sequences = new Map<string, string>()
  private readonly texts: ReadonlyMap<string, string>
  private readonly document: WordDocument
  /**
   * Built when the first formula field asks for its result, so documents without formulas don't
   * pay for it.
   */
  private formulas: TableFormulas | undefined

  constructor(given: WordDocument) {
    const document = withBoxedCaptions(given)
    this.document = document
    // A Map keeps the last of equal keys, so a name from bookmarkTexts wins over the same name
    // from sideBookmarkTexts.
    const texts = [...sideBookmarkTexts(document), ...bookmarkTexts(document)]
    this.texts = new Map(texts.map(([name, text]) => [name.toLowerCase(), text]))
    const numberOf = noteNumbers(document)
    const counters = new Map<string, { value: number; heading: number }>()
    let order = 0
    for (const paragraph of paragraphsOf(document)) {
      const place: Place = { paragraph, order: order++ }
      const level = headingLevelOf(document, paragraph)
      // The heading goes in before its own fields are counted, so a sequence inside a heading
      // already belongs to that heading's chapter.
      if (level !== undefined) this.headings.push({ ...place, level })
      walkInlineNodes([paragraph], (node) => {
        if (node.type !== 'field') return
        this.places.set(node.id, place)
        this.count(node, counters)
      })
    }
    let at = 0
    walkDocumentBookmarks(document, (paragraph) => {
      // This count has to run in step with `order` above, because places from both walks are
      // compared with each other and used as indexes into paragraphsOf.
      const place: Place = { paragraph, order: at++ }
      return {
        // When two bookmarks share a name, the first keeps its place.
        enter: (name) => void (this.bookmarks.has(name.toLowerCase()) || this.bookmarks.set(name.toLowerCase(), place)),
        leaf: (node, active) => {
          // Fields in a note stand where its number does.
          if (node.type === 'footnoteReference') this.places.set(node.footnoteId, place)
          if (node.type === 'endnoteReference') this.places.set(node.endnoteId, place)
          const note =
            node.type === 'footnoteReference'
              ? numberOf('footnote', node.footnoteId)
              : node.type === 'endnoteReference'
                ? numberOf('endnote', node.endnoteId)
                : undefined
          if (note !== undefined) for (const name of active) this.notes.set(name.toLowerCase(), note)
        },
      }
    })
  }

  /**
   * Has to run in reading order, while `headings` holds just those up to the current paragraph:
   * both the running value and the chapter depend on what came before.
   */
  private count(field: FieldNode, counters: Map<string, { value: number; heading: number }>): void {
    const sequence = parseSeqInstruction(field.instruction)
    if (!sequence) return
    const { identifier, behavior, resetTo, chapterLevel, hidden, numberFormat } = sequence
    // The index of the latest heading at this level or above it, or -1 without one. A changed
    // index means a new chapter and restarts the counter: with chapterLevel 1, two figures get 1
    // and 2, and the first after the next level 1 heading gets 1 again.
    const heading = chapterLevel === undefined ? -1 : this.headings.findLastIndex(({ level }) => level <= chapterLevel)
    const counter = counters.get(identifier.toLowerCase()) ?? { value: 0, heading }
    if (chapterLevel !== undefined && counter.heading !== heading) counter.value = 0
    // A reset without a value starts at 1. Behaviors other than these two repeat the current
    // value, which is 0 if nothing was counted yet.
    if (behavior === 'reset') counter.value = resetTo ?? 1
    else if (behavior === 'next') counter.value++
    counter.heading = heading
    counters.set(identifier.toLowerCase(), counter)
    const text = formatListNumber(counter.value, LIST_FORMATS[numberFormat] ?? numberFormat)
    // A hidden field shows nothing but has moved the counter on, so the next one still skips its
    // number.
    this.sequences.set(field.id, hidden ? '' : text)
  }

  /** Nothing for a field whose result this can't tell. */
  of(field: FieldNode): FieldResult | undefined {
    const result = this.resultOf(field)
    // The first matching entry of CASES decides, whatever the order of switches in the
    // instruction. Error texts keep their letters.
    const [, toCase] = CASES.find(([pattern]) => pattern.test(field.instruction)) ?? []
    return result && toCase && !result.missing ? { text: toCase(result.text) } : result
  }

  private resultOf(field: FieldNode): FieldResult | undefined {
    if (formulaOf(field)) {
      this.formulas ??= new TableFormulas(this.document)
      const text = this.formulas.resultOf(field, this.places.get(field.id)?.paragraph.id)
      return text === undefined ? undefined : { text }
    }
    const instruction = parseFieldInstruction(field.instruction)
    const type = fieldTypeOf(field)
    const { target } = instruction
    switch (type) {
      case 'SEQ': {
        const text = this.sequences.get(field.id)
        return text === undefined ? undefined : { text }
      }
      case 'REF':
      case 'PAGEREF':
      case 'NOTEREF':
        return this.reference(field, type, target)
      case 'STYLEREF':
        return this.styleReference(field, target)
      case 'DOCPROPERTY':
        return this.property(field, target)
      default: {
        const name = PROPERTIES[type]
        if (name === undefined) return undefined
        // A document without a title has an empty one.
        return this.propertyKey(name) === undefined ? { text: '' } : this.property(field, name)
      }
    }
  }

  private reference(field: FieldNode, type: string, target: string | undefined): FieldResult | undefined {
    const name = target?.toLowerCase()
    const place = name === undefined ? undefined : this.bookmarks.get(name)
    const text = name === undefined ? undefined : this.texts.get(name)
    // A name with text but no place belongs to a bookmark outside the walked paragraphs, so it
    // isn't missing.
    if (!place && text === undefined) return MISSING
    // Only layout knows pages.
    if (type === 'PAGEREF') return undefined
    const { numberSwitch, relativePosition } = parseFieldInstruction(field.instruction)
    // Where a note or header stands, and its number, stay as they are.
    if (!place && (numberSwitch || relativePosition)) return undefined
    const own = this.places.get(field.id)
    // A target in the field's own paragraph counts as above, as does one whose field has no known
    // place.
    const position = place && own && place.order > own.order ? 'below' : 'above'
    const note = this.notes.get(name!)
    // A plain REF shows the note's number, too, if its bookmark holds nothing besides object
    // characters, such as the mark of the note. With other text in the bookmark, that text is
    // shown instead.
    if (type === 'NOTEREF' || (note !== undefined && text?.replaceAll(OBJECT_CHARACTER, '') === '')) {
      return note === undefined ? MISSING : { text: relativePosition ? `${note} ${position}` : note }
    }
    if (!numberSwitch) {
      if (relativePosition) return { text: position }
      // Object characters stand for things that aren't text, and line breaks become spaces so that
      // the result runs on in its line.
      return { text: (text ?? '').replaceAll(OBJECT_CHARACTER, '').replace(/\n/g, ' ') }
    }
    const number = place ? this.numberOf(place, numberSwitch) : '0'
    return { text: relativePosition ? `${number} ${position}` : number }
  }

  /** A paragraph's number: alone, or with those of the levels above it. */
  private numberOf({ paragraph, order }: Place, form: 'n' | 'r' | 'w', hasWords = true): string {
    const { numbering } = paragraph
    if (!numbering) return '0'
    // With its words a marker loses just one full stop at the end: "Article 2." gives "Article 2",
    // and numberAlone gives "2".
    const plain = (one: ParagraphNumbering) => (hasWords ? one.marker.trim().replace(/\.$/, '') : numberAlone(one))
    const parts = (numbering.levelText ?? '').match(/%\d/g)?.length ?? 1
    // Only the last part counts here: "1.2.3" gives "3".
    if (form === 'n') return parts > 1 ? plain(numbering).split('.').at(-1)! : plain(numbering)
    // A marker with several placeholders already holds the levels above it, and level 0 has none,
    // so there is nothing to collect.
    if (parts > 1 || numbering.level === 0) return plain(numbering)
    const above: string[] = []
    let { level } = numbering
    // Going backward, the nearest paragraph of the same list with a lower level is the parent,
    // then its parent, until level 0. For "(i)" at level 2 after "(a)" at level 1 and "1." at
    // level 0, this gives "1(a)(i)".
    const before = paragraphsOf(this.document).slice(0, order).toReversed()
    for (const one of before) {
      if (level === 0) break
      if (one.numbering?.id !== numbering.id || one.numbering.level >= level) continue
      above.unshift(plain(one.numbering))
      level = one.numbering.level
    }
    return [...above, plain(numbering)].join('')
  }

  private styleReference(field: FieldNode, name: string | undefined): FieldResult {
    const own = this.places.get(field.id)
    // A single digit from 1 to 9 means a heading level, anything else the name or id of a style.
    const level = /^[1-9]$/.test(name ?? '') ? Number(name) : undefined
    // Spaces and case don't count, so "Heading 1" also finds the id "heading1".
    const wanted = (name ?? '').replace(/\s/g, '').toLowerCase()
    const styles = new Map(this.document.styles.map((style) => [style.id, style.name]))
    const isMeant = (paragraph: ParagraphBlock): boolean => {
      if (level !== undefined) return headingLevelOf(this.document, paragraph) === level
      const id = paragraph.styleId ?? 'Normal'
      return [id, styles.get(id) ?? ''].some((one) => one.replace(/\s/g, '').toLowerCase() === wanted)
    }
    const all = paragraphsOf(this.document)
    // A field without a known place searches as if it stood in the last paragraph.
    const order = own?.order ?? all.length - 1
    // The nearest match at or before the field wins; only without one does the first match after
    // it count.
    const found = all.slice(0, order + 1).findLast(isMeant) ?? all.slice(order + 1).find(isMeant)
    if (!found) return { text: 'Error! No text of specified style in document.', missing: true }
    const { numberSwitch, tokens } = parseFieldInstruction(field.instruction)
    const isAlone = tokens.some((token) => token.toLowerCase() === '\\s')
    if (!isAlone && numberSwitch === undefined) return { text: paragraphText(found) }
    // The `\s` switch alone asks for a number as well, in the form "r" and without the words of
    // its list.
    return { text: this.numberOf({ paragraph: found, order: all.indexOf(found) }, numberSwitch ?? 'r', !isAlone) }
  }

  /** A built-in property that says something goes before one of the same name that people have added. */
  private propertyKey(name: string | undefined): string | undefined {
    const { documentProperties = {} } = this.document
    const keys = Object.keys(documentProperties).filter(
      (one) => documentPropertyName(one).toLowerCase() === name?.toLowerCase(),
    )
    // If every match is empty, the first is still returned, so the property counts as known and
    // shows an empty text.
    return keys.find((one) => documentProperties[one]) ?? keys[0]
  }

  private property(field: FieldNode, name: string | undefined): FieldResult | undefined {
    const key = this.propertyKey(name)
    if (key === undefined) return { text: 'Error! Unknown document property name.', missing: true }
    const value = String(this.document.documentProperties?.[key] ?? '')
    const { valueType } = this.document.documentPropertyMetadata?.[key] ?? {}
    const time = valueType === 'date' ? Date.parse(value) : Number.NaN
    // Covers values that aren't dates and dates that can't be parsed: both are shown as they are
    // stored.
    if (Number.isNaN(time)) return { text: value }
    // A picture of a date is left as whoever made it has filled it in.
    if (field.instruction.includes('\\@')) return undefined
    const { language = 'en-US' } = this.document.metadata
    return { text: new Intl.DateTimeFormat(language, { dateStyle: 'short' }).format(time) }
  }
}
