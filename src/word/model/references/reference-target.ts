/*
 * Lists what cross-references can point to, and finds the way back from an existing field to one
 * of these targets. `collectReferenceTargets` gathers bookmarks, paragraphs and notes;
 * `resolveReferenceSource` looks up the field's bookmark in that list and then prefers the note,
 * caption, heading or numbered item that the bookmark stands for. Both work on the document that
 * `withBoxedCaptions` returns, so ids from one can be found by the other. The two halves meet
 * through `type` and `targetId`, which must keep the same meaning in both.
 */
import type { ParagraphBlock } from '../records/block'
import type { ReferenceOptions } from '../commands'
import type { WordDocument } from '../records/document'
import { fieldTypeOf, parseFieldInstruction, type FieldInstruction } from '../fields'
import type { FieldNode } from '../records/inline'
import { outlineLevelOf, paragraphStyleId, resolveStyle } from '../looks/style-cascade'
import { OBJECT_CHARACTER, paragraphText } from '../text/text'
import { findParagraph, paragraphsOf, walkInlineNodes } from '../text/walk'
import { bookmarkOffsets, bookmarkTexts, collapseSpace, REFERENCE_FIELD_TYPES, walkDocumentBookmarks } from './bookmark'
import { withBoxedCaptions } from './boxed-captions'
import { captionParts } from './caption'
import { noteNumbers, type NoteNumberOf } from './note-numbers'

type TargetType = ReferenceOptions['targetType']
type InsertionForm = ReferenceOptions['insertAs']

/** Something in the document that a cross-reference can point to. */
export interface ReferenceTarget {
  /** The type, a colon and `targetId`. */
  readonly id: string
  readonly type: TargetType
  /** A bookmark's name, a paragraph's or a note's id. */
  readonly targetId: string
  readonly targetType: TargetType
  readonly label: string
  /** Where it starts; for a note, where it's first referred to. */
  readonly blockId: string
  readonly bookmarkName?: string
  /** Where a bookmark ends, when that's another paragraph. */
  readonly endBlockId?: string
  /** 1 to 9, of a heading. */
  readonly level?: number
  /** A caption's sequence, such as "Figure". */
  readonly captionLabel?: string
}

const target = (
  type: TargetType,
  targetId: string,
  label: string,
  blockId: string,
  more?: Partial<ReferenceTarget>,
): ReferenceTarget => ({ id: `${type}:${targetId}`, type, targetId, targetType: type, label, blockId, ...more })

/** Bookmarks, then headings, numbered paragraphs and captions, then notes, each in reading order. */
export function collectReferenceTargets(
  given: WordDocument,
  noteNumberOf: NoteNumberOf = noteNumbers(given),
): ReferenceTarget[] {
  // The numbers of notes come from the document as given, while targets are gathered from the one
  // with boxed captions.
  const document = withBoxedCaptions(given)
  return [...bookmarkTargets(document), ...paragraphTargets(document), ...noteTargets(document, noteNumberOf)]
}

function bookmarkTargets(document: WordDocument): ReferenceTarget[] {
  const texts = bookmarkTexts(document)
  const targets = new Map<string, ReferenceTarget>()
  const ends = new Map<string, string>()
  // A bookmark can be entered more than once when several nodes hold it. The first paragraph
  // outside a generated list gives the target, and the last write to `ends` gives its end: "Long"
  // that starts in paragraph `a` and ends in `b` gets `blockId` `a` and `endBlockId` `b`.
  walkDocumentBookmarks(document, (paragraph) => ({
    enter(name, isMarker) {
      if (!isMarker) ends.set(name, paragraph.id)
      if (targets.has(name) || paragraph.generatedList) return
      // `||` rather than `??`, because an empty text also has to fall through to the paragraph's
      // words and then to the name.
      const label = texts.get(name) || collapseSpace(paragraphText(paragraph)) || name
      targets.set(name, target('bookmark', name, label, paragraph.id, { bookmarkName: name }))
    },
    leave: (name) => ends.set(name, paragraph.id),
  }))
  return [...targets.values()].map((one) => {
    const endBlockId = ends.get(one.targetId)
    return endBlockId === undefined || endBlockId === one.blockId ? one : { ...one, endBlockId }
  })
}

function paragraphTargets(document: WordDocument): ReferenceTarget[] {
  return paragraphsOf(document).flatMap((paragraph) => {
    // Pictures have no words.
    const text = collapseSpace(paragraphText(paragraph).replaceAll('\uFFFC', ''))
    if (paragraph.generatedList || !text) return []
    const marker = paragraph.numbering?.marker
    const label = [marker, text].filter(Boolean).join(' ')
    const level = referenceHeadingLevel(document, paragraph)
    const targets: ReferenceTarget[] = []
    // A heading with a number is listed as a heading only, with the number in its label. The
    // caption check below is separate, so one paragraph can give two targets.
    if (level !== undefined) targets.push(target('heading', paragraph.id, label, paragraph.id, { level }))
    else if (marker || paragraph.format.listType) {
      targets.push(target('numberedItem', paragraph.id, label, paragraph.id))
    }
    const captionLabel = captionParts(paragraph)?.label
    if (captionLabel) targets.push(target('caption', paragraph.id, text, paragraph.id, { captionLabel }))
    return targets
  })
}

function referenceHeadingLevel(document: WordDocument, paragraph: ParagraphBlock): number | undefined {
  const styleId = paragraphStyleId(paragraph)
  // The style's name goes before any outline level: "Heading_2" becomes "heading2" and gives 2,
  // even if the paragraph's outline level is 0, which would give 1.
  const named = /^heading([1-9])/.exec(styleId.replace(/[ _-]/g, '').toLowerCase())?.[1]
  if (named) return Number(named)
  const style = resolveStyle(document.styles, styleId)
  const outline = outlineLevelOf(paragraph) ?? (style && outlineLevelOf(style))
  // Outline levels count from 0, headings from 1, so 0 to 8 become 1 to 9. Anything else is no
  // heading.
  return outline !== undefined && outline >= 0 && outline <= 8 ? outline + 1 : undefined
}

function noteOf(
  node: Parameters<Parameters<typeof walkInlineNodes>[1]>[0],
): { kind: 'footnote' | 'endnote'; noteId: string; isCustom: boolean } | undefined {
  if (node.type === 'footnoteReference') {
    return { kind: 'footnote', noteId: node.footnoteId, isCustom: Boolean(node.customMarkFollows) }
  }
  if (node.type === 'endnoteReference') {
    return { kind: 'endnote', noteId: node.endnoteId, isCustom: Boolean(node.customMarkFollows) }
  }
  return undefined
}

function noteTargets(document: WordDocument, noteNumberOf: NoteNumberOf): ReferenceTarget[] {
  const targets = new Map<string, ReferenceTarget>()
  walkInlineNodes(document.blocks, (node, paragraph) => {
    const note = noteOf(node)
    // This key has the same form as the id that `target` builds, which is what the map is filled
    // with. Later references to the same note are passed over.
    if (!note || paragraph.generatedList || targets.has(`${note.kind}:${note.noteId}`)) return
    const record = document[note.kind === 'footnote' ? 'footnotes' : 'endnotes'].find(({ id }) => id === note.noteId)
    const text = collapseSpace(record?.text ?? '')
    const isCustom = note.isCustom || record?.customMark !== undefined
    // A note with a mark of its own has no number to show. Otherwise a missing number or an empty
    // text is dropped, without leaving a stray space.
    const label = isCustom ? text : [noteNumberOf(note.kind, note.noteId), text].filter(Boolean).join(' ')
    const one = target(note.kind, note.noteId, label, paragraph.id)
    targets.set(one.id, one)
  })
  return [...targets.values()]
}

/** What an existing cross-reference points to, and what it shows of it. */
export interface ReferenceSource {
  readonly source: ReferenceTarget | undefined
  readonly insertAs: InsertionForm
  readonly includePosition: boolean
}

/**
 * The way back from the number switches that `referenceCode` writes.
 */
const NUMBER_FORMS = {
  n: 'paragraphNumberNoContext',
  r: 'paragraphNumber',
  w: 'paragraphNumberFullContext',
} as const

function insertionForm(type: string, instruction: FieldInstruction): InsertionForm {
  if (type === 'PAGEREF') return 'pageNumber'
  if (type === 'NOTEREF') return instruction.noteReferenceFormat ? 'noteNumberFormatted' : 'noteNumber'
  // The number switch is tested before the position: `REF x \r \p` is a paragraph's number with
  // its position, and only `\p` without a number switch means `aboveBelow`.
  if (instruction.numberSwitch) return NUMBER_FORMS[instruction.numberSwitch]
  return instruction.relativePosition ? 'aboveBelow' : 'text'
}

/**
 * The order matters when two parts cover the same offsets: the first one is taken.
 */
const CAPTION_FORMS = ['entireCaption', 'labelAndNumber', 'captionText'] as const

export function resolveReferenceSource(
  given: WordDocument,
  field: FieldNode,
  targets: readonly ReferenceTarget[] = collectReferenceTargets(given),
): ReferenceSource {
  const document = withBoxedCaptions(given)
  const instruction = parseFieldInstruction(field.instruction)
  const fieldType = fieldTypeOf(field)
  // A field of any other type is read as a REF, so that it still gets a form.
  const type = REFERENCE_FIELD_TYPES.includes(fieldType) ? fieldType : 'REF'
  const form = insertionForm(type, instruction)
  // With `aboveBelow` the position is the form itself, so it isn't reported a second time.
  const answer = (source: ReferenceTarget | undefined, insertAs = form): ReferenceSource => ({
    source,
    insertAs,
    includePosition: Boolean(instruction.relativePosition) && insertAs !== 'aboveBelow',
  })
  const find = (kind: TargetType, id: string) => targets.find((one) => one.type === kind && one.targetId === id)
  const isNamed = (one: ReferenceTarget, name: string) =>
    one.type === 'bookmark' && one.targetId.toLowerCase() === name.toLowerCase()

  const name = field.target ?? instruction.target
  const bookmark = name === undefined ? undefined : targets.find((one) => isNamed(one, name))
  const paragraph = bookmark && findParagraph(document, bookmark.blockId)
  // The source is undefined when no bookmark has the name. If the bookmark is listed but its
  // paragraph can't be found, the bookmark itself is the answer.
  if (!bookmark || !paragraph) return answer(bookmark)

  const note = firstNoteInside(document, bookmark.targetId)
  const noteTarget = note && find(note.kind, note.noteId)
  // A bookmark may merely have a note somewhere among its words. Unless the field is a NOTEREF,
  // the bookmark's text has to begin with the object character to count as the note.
  const showsNote = type === 'NOTEREF' || bookmarkTexts(document).get(bookmark.targetId)?.startsWith(OBJECT_CHARACTER)
  if (noteTarget && showsNote) return answer(noteTarget)

  const parts = captionParts(paragraph)
  const covered = bookmarkOffsets(paragraph).get(bookmark.targetId)
  // The offsets must be exactly those of a part. A bookmark over 0 to 8 in "Figure 1：  A tree" is
  // `labelAndNumber`; one over 0 to 6 is no part, and the search goes on below.
  const part = CAPTION_FORMS.find(
    (one) => parts && covered && parts[one].start === covered.start && parts[one].end === covered.end,
  )
  const caption = part && find('caption', paragraph.id)
  // Only the plain form is replaced by the part. A PAGEREF to a caption keeps `pageNumber`.
  if (caption) return answer(caption, form === 'text' ? part : form)
  // Offsets aren't compared here: a bookmark round a single word of a heading also leads to the
  // heading.
  return answer(find('heading', paragraph.id) ?? find('numberedItem', paragraph.id) ?? bookmark)
}

function firstNoteInside(document: WordDocument, bookmark: string): ReturnType<typeof noteOf> {
  let found: ReturnType<typeof noteOf>
  walkDocumentBookmarks(document, () => ({
    leaf(node, active) {
      // `noteOf` gives undefined for other nodes, so `found` stays open until the first note
      // inside the bookmark and is then kept.
      if (!found && active.has(bookmark)) found = noteOf(node)
    },
  }))
  return found
}
