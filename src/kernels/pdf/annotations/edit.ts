/*
 * Adds, changes and removes annotations on the pages of a PDF. Operations are checked and applied
 * in their order by one editor, which keeps track of the page on which each annotation stands.
 * Each step writes into the file object at once, so later steps read back what earlier ones wrote.
 * New or visibly changed annotations then get a drawn appearance. Text that will be drawn can be
 * collected beforehand, without changing the file.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type Box,
  dateString,
  isDict,
  matrixOf,
  type NormalizedRect,
  PageGeometry,
  PdfDict,
  type PdfFile,
  PdfName,
  PdfRef,
  PdfStream,
  type PdfValue,
  readBox,
  textOf,
  textString,
  assertAllowed,
} from '@/kernels/pdf-core'
import { lettersOn } from '@/pdf/model'
import { colorParts, number, numbers, type Rotation } from '../drawing'
import { hexColor, parseDefaultAppearance, toRgb } from '../form/default-appearance'
import type { PdfSource } from '../source'
import type { EditFonts } from '../text/fonts'
import { isListed, isStateNote, storedAnnotations } from './list'
import { defaultColors, drawAnnotation, type DrawnKind, isDrawnKind } from './look'

/**
 * In an update, a member left undefined keeps what the annotation has; an added annotation gets a
 * default or goes without.
 */
interface AnnotationContent {
  readonly contents?: string
  readonly author?: string
  readonly color?: string
  readonly rect?: NormalizedRect
  readonly done?: boolean
}

export type AnnotationOperation =
  | (AnnotationContent & {
      readonly operation: 'add'
      readonly type: string
      readonly pageNumber: number
      /** Of marked text: each of its lines, within the rectangle. */
      readonly rects?: readonly NormalizedRect[]
      readonly subject?: string
      readonly parentId?: string
    })
  | (AnnotationContent & {
      readonly operation: 'update'
      readonly id: string
      /** Who settles the thread, unless it is its author. */
      readonly doneBy?: string
    })
  | { readonly operation: 'remove'; readonly id: string }

/**
 * Flags are bits of the annotation's F entry, with values set by the PDF standard.
 */
const HIDDEN = 2
const PRINTED = 4
/** Stays upright and as large as it is, whatever the zoom. */
const FIXED = 8 | 16
/**
 * Read-only and locked: either bit is enough to refuse an update.
 */
const LOCKED = 64 | 128

/**
 * The path leads to the wrong member, such as annotations[2].color for the third operation.
 */
const invalid = (index: number, member: string, message: string) =>
  new KernelFailure('InvalidArgument', message, { path: `annotations[${index}].${member}` })

/**
 * Values are checked at run time although they are typed, since a wrong one would end up in the
 * file.
 */
function checkContent(content: AnnotationContent, index: number): void {
  const { contents, author, color, rect, done } = content
  for (const [member, value] of Object.entries({ contents, author })) {
    if (value !== undefined && typeof value !== 'string') throw invalid(index, member, `The ${member} must be a text.`)
  }
  if (color !== undefined && !/^#[0-9a-f]{6}$/i.test(color)) {
    throw invalid(index, 'color', 'A colour is written as # and six hexadecimal digits.')
  }
  if (done !== undefined && typeof done !== 'boolean') throw invalid(index, 'done', 'Resolved is true or false.')
  const sides = rect && [rect.x, rect.y, rect.width, rect.height]
  // NaN and infinite sides are refused too, as they would spoil the coordinates computed from
  // them.
  if (sides && !sides.every((side) => typeof side === 'number' && Number.isFinite(side))) {
    throw invalid(index, 'rect', 'A rectangle has x, y, width and height.')
  }
}

/** All text that will be drawn on the pages; null for none. */
export function annotationTexts(source: PdfSource, operations: readonly AnnotationOperation[]): string | null {
  assertAllowed(source.file, 'editing comments')
  // The texts of stored FreeText annotations by id; the other kinds don't count as written on the
  // page here.
  const free = new Map(
    storedAnnotations(source).flatMap(({ ref, type, dict }) =>
      ref && type === 'FreeText' ? [[ref.id, textOf(source.file.get(dict.raw('Contents')))]] : [],
    ),
  )
  const texts = operations.flatMap((operation, index) => {
    if (operation.operation === 'remove') return []
    checkContent(operation, index)
    if (operation.operation === 'add') return operation.type === 'FreeText' ? [operation.contents ?? ''] : []
    const known = free.get(operation.id)
    // An update without new contents gives the stored text, because a new colour or rectangle
    // draws the same words again.
    return known === undefined ? [] : [operation.contents ?? known]
  })
  // Text of nothing but spaces counts as none.
  return texts.join('').trim() ? texts.join('\n') : null
}

export function editAnnotations(
  source: PdfSource,
  operations: readonly AnnotationOperation[],
  fonts: EditFonts,
  now: number,
): void {
  assertAllowed(source.file, 'editing comments')
  const editor = new AnnotationEditor(source, fonts, now)
  // There is no way back within the loop: if the third operation throws, the first two are in the
  // file already.
  for (const [index, operation] of operations.entries()) {
    if (operation.operation === 'remove') editor.remove(operation.id)
    else {
      checkContent(operation, index)
      if (operation.operation === 'add') editor.add(operation, index)
      else if (operation.operation === 'update') editor.update(operation, index)
      else throw invalid(index, 'operation', 'An annotation can be added, updated or removed.')
    }
  }
}

class AnnotationEditor {
  private readonly file: PdfFile
  /** The page of each annotation, by its id. */
  private readonly pageOf = new Map<string, number>()

  constructor(
    private readonly source: PdfSource,
    private readonly fonts: EditFonts,
    private readonly now: number,
  ) {
    this.file = source.file
    // Annotations that stand directly in a page's list have no reference, hence no id, and can't
    // be edited.
    for (const { ref, pageNumber } of storedAnnotations(source)) if (ref) this.pageOf.set(ref.id, pageNumber)
  }

  add(operation: Extract<AnnotationOperation, { operation: 'add' }>, index: number): void {
    const { type, pageNumber, rect, contents = '', author = '', subject, parentId, done } = operation
    if (!isDrawnKind(type)) throw invalid(index, 'type', `Annotations of the kind "${type}" can't be added.`)
    if (!this.source.pages[pageNumber - 1])
      throw invalid(index, 'pageNumber', `The document has no page ${pageNumber}.`)
    const geometry = this.geometry(pageNumber)
    const box = rect && geometry.denormalize(rect)
    if (!box) throw invalid(index, 'rect', 'The rectangle lies outside of the page.')
    // Lines that can't be placed on the page are dropped without an error. If none is left, the
    // rectangle itself is marked.
    const lines = (operation.rects ?? []).map((line) => geometry.denormalize(line)).filter((line) => line !== undefined)
    const color = operation.color ?? defaultColors[type]
    // Looked up before anything is added, so an unknown parent fails while the file is still
    // unchanged.
    const parent = parentId === undefined ? undefined : this.find(parentId)
    const date = dateString(this.now)
    // An answer gets 2 + 4 + 24 = 30 and is hidden on the page, a note by itself gets 28, and
    // other kinds get 4.
    const flags = parent ? HIDDEN | PRINTED | FIXED : PRINTED | (type === 'Text' ? FIXED : 0)
    const dict = PdfDict.of({
      Type: PdfName.of('Annot'),
      Subtype: PdfName.of(type),
      Rect: [...box],
      P: this.source.pages[pageNumber - 1]!.ref,
      F: flags,
      NM: textString(`vornhall-${this.now.toString(36)}-${this.file.size}`),
      Contents: textString(contents),
      T: textString(author),
      CreationDate: date,
      M: date,
      C: colorParts(color),
      ...(subject !== undefined && { Subj: textString(subject) }),
      ...(parent && { IRT: parent.ref, RT: PdfName.of('R') }),
      ...(type === 'Text' && { Name: PdfName.of('Comment') }),
      ...((type === 'Square' || type === 'Circle') && { BS: PdfDict.of({ W: 1.5 }) }),
      ...(type === 'FreeText' && {
        DA: textString(`/Helv ${number(lettersOf(geometry))} Tf ${numbers(...colorParts(color))} rg`),
      }),
      ...(isMarkup(type) && {
        QuadPoints: (lines.length ? lines : [box]).flatMap((line) => quadPoints(geometry, line)),
      }),
    })
    // The order matters: drawing reads the dictionary back by its reference, so the object must be
    // in the file first. Listing comes before the state, whose note has to stand after its
    // annotation.
    const ref = this.file.add(dict)
    this.draw(ref, pageNumber, type, color)
    this.list(pageNumber, ref)
    if (done !== undefined) this.judge(ref, pageNumber, done, author)
  }

  update(operation: Extract<AnnotationOperation, { operation: 'update' }>, index: number): void {
    const { ref, dict, pageNumber } = this.find(operation.id)
    const { file } = this
    // Checked before any change, and a missing F counts as no flags.
    if ((file.number(dict.raw('F')) ?? 0) & LOCKED) throw invalid(index, 'id', 'This annotation is locked.')
    const type = file.name(dict.raw('Subtype')) ?? ''
    const { contents, author, color, rect, done } = operation
    const changes: Record<string, PdfValue | undefined> = {}
    // Whoever settles a thread gives its text again, which keeps its date and what other programs know of it.
    const plain = (text: string) => text.replaceAll(/\r\n?/g, '\n').trim()
    if (contents !== undefined && plain(contents) !== plain(textOf(file.get(dict.raw('Contents'))))) {
      changes['Contents'] = textString(contents)
      // RC holds the same text with formatting and would go on showing the old words.
      changes['RC'] = null
    }
    if (author !== undefined) changes['T'] = textString(author)
    if (color !== undefined) {
      // A stamp or a file's sign has a picture of its own.
      if (!isDrawnKind(type) && !isLine(type))
        throw invalid(index, 'color', `The colour of this ${type} can't be changed.`)
      changes['C'] = colorParts(color)
      // Readers draw lines anew where they have no look.
      if (isLine(type)) changes['AP'] = undefined
    }
    // Written text has its colour there; beside it, other programs name the one behind the letters.
    const words = type === 'FreeText' && dict.has('DA') ? parseDefaultAppearance(file.get(dict.raw('DA'))) : undefined
    // Undefined for other kinds, and for a FreeText without DA; then the colour goes to C alone.
    if (words && color !== undefined) {
      // Font and size stay, and only the colour is replaced.
      changes['DA'] = textString(`/${words.fontName} ${words.size} Tf ${numbers(...colorParts(color))} rg`)
    }
    if (rect) {
      const box = this.geometry(pageNumber).denormalize(rect)
      if (!box) throw invalid(index, 'rect', 'The rectangle lies outside of the page.')
      Object.assign(changes, this.moved(dict, box))
    }
    // Nothing is written without a change, so settling a thread alone leaves its date as it was.
    if (Object.keys(changes).length) file.set(ref, dict.copy({ ...changes, M: dateString(this.now) }))
    // New contents alone matter just to FreeText, the one kind treated here as having its words on
    // the page.
    const isRedrawn = color !== undefined || rect !== undefined || (type === 'FreeText' && contents !== undefined)
    if (isRedrawn && isDrawnKind(type)) {
      const parts = file
        .list((changes['C'] as PdfValue | undefined) ?? dict.raw('C'))
        .map((part) => file.number(part) ?? 0)
      // Without a new colour, the one in DA comes first, then C, then the default of the kind. C
      // comes last of the stored ones because it may be the background of a FreeText.
      const rgb = toRgb(parts)
      // Has to follow the writing of the changes, since drawing takes rectangle and contents from
      // the stored dictionary.
      this.draw(ref, pageNumber, type, color ?? words?.color ?? (rgb ? hexColor(rgb) : defaultColors[type]))
    }
    // A state needs a name: who settles it, else the new author, else the stored one.
    const judge = operation.doneBy ?? author ?? textOf(file.get(dict.raw('T')))
    if (done !== undefined) this.judge(ref, pageNumber, done, judge)
  }

  /** Takes an annotation away with its pop-up window and notes of state. Its answers stand alone then. */
  remove(id: string): void {
    const { ref, dict } = this.find(id)
    // Numbers of everything that goes. They are gathered first and removed at the end, so the loop
    // can still read each of them.
    const gone = new Set([ref.number])
    const popup = dict.raw('Popup')
    if (popup instanceof PdfRef) gone.add(popup.number)
    for (const [other, pageNumber] of this.pageOf) {
      const place = refOf(other)
      const answer = this.file.dict(place)
      const answered = answer?.raw('IRT')
      // Only direct answers are changed. An answer to an answer keeps its link, as the annotation
      // it points to remains.
      if (!answer || !(answered instanceof PdfRef) || answered.number !== ref.number) continue
      if (isStateNote(this.file, answer)) gone.add(place.number)
      else {
        // Flags of 30 become 28: the answer shows on the page now that no thread holds it.
        const flags = (this.file.number(answer.raw('F')) ?? 0) & ~HIDDEN
        this.file.set(place, answer.copy({ IRT: undefined, RT: undefined, F: flags }))
        // It was hidden until now and may never have been drawn.
        if (!answer.has('AP')) this.draw(place, pageNumber, 'Text', defaultColors.Text)
      }
    }
    // The pages must be found before the ids are deleted from the map below.
    const pages = new Set([...this.pageOf].filter(([other]) => gone.has(refOf(other).number)).map(([, page]) => page))
    for (const page of pages) {
      this.setList(
        page,
        this.annotations(page).filter((entry) => !(entry instanceof PdfRef && gone.has(entry.number))),
      )
    }
    for (const number of gone) {
      this.pageOf.delete(new PdfRef(number, this.file.generation(number)).id)
      // Removed after the lists were cleaned, so no list written here points to a missing object.
      this.file.remove(new PdfRef(number))
    }
  }

  /**
   * Looks up an annotation by its id and reads its present state from the file. Annotations that
   * exist but aren't listed to users, as isListed decides, are answered like unknown ones.
   */
  private find(id: string): { ref: PdfRef; dict: PdfDict; pageNumber: number } {
    const pageNumber = this.pageOf.get(id)
    const ref = refOf(id)
    const dict = pageNumber === undefined ? undefined : this.file.dict(ref)
    const type = this.file.name(dict?.raw('Subtype')) ?? ''
    if (!dict || !pageNumber || !isListed(this.file, { ref, dict, pageNumber, type })) {
      throw new KernelFailure('InvalidArgument', `Unknown annotation: ${id}.`)
    }
    return { ref, dict, pageNumber }
  }

  private geometry(pageNumber: number): PageGeometry {
    return new PageGeometry(this.file, this.source.pages[pageNumber - 1]!)
  }

  private annotations(pageNumber: number): readonly PdfValue[] {
    const { ref, dict } = this.source.pages[pageNumber - 1]!
    // The page is read again by its reference, because the dictionary in the source is the one
    // from before any edit. Only a page without a reference uses that.
    return this.file.list((ref ? this.file.dict(ref)! : dict).raw('Annots'))
  }

  private setList(pageNumber: number, entries: readonly PdfValue[]): void {
    const { ref } = this.source.pages[pageNumber - 1]!
    // A page without a reference can't be replaced in the file, so its list can't change.
    if (!ref) throw new KernelFailure('NotSupported', `Page ${pageNumber} takes no annotations.`)
    const page = this.file.dict(ref)!
    const place = page.raw('Annots')
    // A list that is an object by itself is replaced under its number, and the page stays as it
    // is. A list inside the page needs a new copy of the page.
    if (place instanceof PdfRef) this.file.set(place, entries)
    else this.file.set(ref, page.copy({ Annots: entries }))
  }

  private list(pageNumber: number, ref: PdfRef): void {
    this.setList(pageNumber, [...this.annotations(pageNumber), ref])
    // Later operations in the same run can then find the annotation by its id.
    this.pageOf.set(ref.id, pageNumber)
  }

  /** Writes whether a thread is settled: one note for each person, the newest last. */
  private judge(target: PdfRef, pageNumber: number, done: boolean, author: string): void {
    const { file } = this
    // The note of the same person on the same annotation, which is written over instead of adding
    // a second.
    const own = this.annotations(pageNumber).find((entry) => {
      const dict = file.get(entry)
      if (!isDict(dict) || !isStateNote(file, dict)) return false
      const answered = dict.raw('IRT')
      return (
        answered instanceof PdfRef && answered.number === target.number && textOf(file.get(dict.raw('T'))) === author
      )
    })
    // Whether anybody has judged the annotation, whoever it was.
    const isJudged = this.annotations(pageNumber).some((entry) => {
      const dict = file.dict(entry)
      const answered = dict?.raw('IRT')
      return dict && isStateNote(file, dict) && answered instanceof PdfRef && answered.number === target.number
    })
    // Without any note a thread is open already, so reopening it needs none. If someone else
    // settled it, a note of None is written for this person.
    if (!done && !isJudged) return
    const date = dateString(this.now)
    const state = done ? 'Completed' : 'None'
    // The note lies on its target; it stays hidden, so an empty rectangle does if the target has
    // none that can be read.
    const box = readBox(file, file.dict(target)!.raw('Rect')) ?? [0, 0, 0, 0]
    const dict = PdfDict.of({
      Type: PdfName.of('Annot'),
      Subtype: PdfName.of('Text'),
      Rect: [...box],
      F: HIDDEN | PRINTED | FIXED,
      Contents: textString(`${state}${author && ` set by ${author}`}`),
      T: textString(author),
      CreationDate: date,
      M: date,
      IRT: target,
      StateModel: textString('Review'),
      State: textString(state),
    })
    if (own instanceof PdfRef) {
      file.set(own, dict)
      // The order in the list tells which note is newest, so a rewritten one moves to the end.
      this.setList(pageNumber, [...this.annotations(pageNumber).filter((entry) => entry !== own), own])
    } else this.list(pageNumber, file.add(dict))
  }

  /**
   * Gives a stored annotation a new appearance. It must already be in the file with a readable
   * rectangle; colour and kind come from the caller, everything else from the dictionary.
   */
  private draw(ref: PdfRef, pageNumber: number, type: DrawnKind, color: string): void {
    const { file } = this
    const dict = file.dict(ref)!
    const box = readBox(file, dict.raw('Rect'))!
    const geometry = this.geometry(pageNumber)
    const look = {
      type,
      color,
      box,
      rotation: (type === 'FreeText' ? this.turnOf(dict) : undefined) ?? geometry.rotation,
      letters: lettersOf(geometry),
      contents: textOf(file.get(dict.raw('Contents'))),
      ...(isMarkup(type) && { stretches: stretches(file, dict, geometry, box) }),
    }
    file.set(ref, dict.copy({ AP: PdfDict.of({ N: file.add(drawAnnotation(look, this.fonts)) }) }))
  }

  /** Words keep their direction, also on a page that was turned after they had been written. */
  private turnOf(dict: PdfDict): Rotation | undefined {
    // The normal appearance drawn before. A FreeText that is just being added has none and takes
    // the rotation of its page.
    const look = this.file.get(this.file.dict(dict.raw('AP'))?.raw('N') ?? null)
    if (!(look instanceof PdfStream)) return undefined
    const [a, b] = matrixOf(this.file, look.dict.raw('Matrix'))
    // The angle of the matrix in quarter turns: a = 0 and b = 1 give 1, so 90 degrees; b = -1
    // gives -1, which the added 4 turns into 3, so 270.
    return (((Math.round(Math.atan2(b, a) / (Math.PI / 2)) + 4) % 4) * 90) as Rotation
  }

  /** The rectangle, and with it all coordinates of what is drawn in it. */
  private moved(dict: PdfDict, box: Box): Record<string, PdfValue> {
    const from = readBox(this.file, dict.raw('Rect')) ?? box
    // A rectangle without width or height can't be scaled; the factor 1 just moves it and avoids a
    // division by zero.
    const scaleX = from[2] > from[0] ? (box[2] - box[0]) / (from[2] - from[0]) : 1
    const scaleY = from[3] > from[1] ? (box[3] - box[1]) / (from[3] - from[1]) : 1
    // Entries that aren't numbers are taken as lists within the list, as InkList has one for each
    // stroke. The index starts anew in each, so x is at even places throughout.
    const move = (value: PdfValue): PdfValue =>
      this.file.list(value).map((entry, index) => {
        const number = this.file.number(entry)
        if (number === undefined) return move(entry)
        // If the box goes from x 100 to 200 and then from 300 to 500, the factor is 2, and a point
        // at 150 comes to 300 + 50 * 2 = 400.
        return index % 2 ? box[1] + (number - from[1]) * scaleY : box[0] + (number - from[0]) * scaleX
      })
    const changes: Record<string, PdfValue> = { Rect: [...box] }
    // Left at their old place, these points would no longer fit the rectangle, and a new drawing
    // would miss it.
    for (const key of ['QuadPoints', 'InkList', 'L', 'Vertices', 'CL'])
      if (dict.has(key)) changes[key] = move(dict.raw(key))
    return changes
  }
}

/**
 * An id is the number, an R and the generation if there is one: 12R gives generation 0 and 12R3
 * gives 3.
 */
const refOf = (id: string): PdfRef => {
  const [number, generation] = id.split('R')
  return new PdfRef(Number(number), Number(generation || 0))
}

/** How large the letters of a written text are, in units of the page. */
const lettersOf = ({ width, height, unit }: PageGeometry): number =>
  lettersOn({ width: width * unit, height: height * unit }) / unit

/**
 * Kinds made of strokes. This file doesn't draw them: a new colour drops their appearance instead.
 */
const isLine = (type: string) => /^(?:Ink|Line|PolyLine|Polygon|Squiggly)$/.test(type)
const isMarkup = (type: string) => type === 'Highlight' || type === 'Underline' || type === 'StrikeOut'

/** The corners of marked text as it is read: top left, top right, bottom left, bottom right. */
function quadPoints(geometry: PageGeometry, box: Box): number[] {
  // Corners are sorted as shown on the screen, since on a turned page the first corner of the box
  // needn't be the bottom left.
  const [ax, ay] = geometry.toShown(box[0], box[1])
  const [bx, by] = geometry.toShown(box[2], box[3])
  const [left, right] = [Math.min(ax, bx), Math.max(ax, bx)]
  const [top, bottom] = [Math.min(ay, by), Math.max(ay, by)]
  // Turned back into page coordinates and rounded to four places, which keeps long fractions out
  // of the file.
  return [
    [left, top],
    [right, top],
    [left, bottom],
    [right, bottom],
  ].flatMap(([x, y]) => geometry.toPage(x!, y!).map((value) => Math.round(value * 1e4) / 1e4))
}

/** Each stretch of marked text as shown, counted from the bottom left of the annotation. */
function stretches(file: PdfFile, dict: PdfDict, geometry: PageGeometry, box: Box): Box[] | undefined {
  const points = file.list(dict.raw('QuadPoints')).map((value) => file.number(value) ?? 0)
  // One stretch needs four points of two numbers. With fewer, the drawing gets no stretches.
  if (points.length < 8) return undefined
  const corner = [geometry.toShown(box[0], box[1]), geometry.toShown(box[2], box[3])]
  const left = Math.min(corner[0]![0], corner[1]![0])
  // Shown coordinates grow downwards, so the bottom is the larger y.
  const bottom = Math.max(corner[0]![1], corner[1]![1])
  // Numbers left over after the last full eight are ignored: 20 of them give two stretches.
  return Array.from({ length: Math.floor(points.length / 8) }, (_, quad): Box => {
    const shown = Array.from({ length: 4 }, (__, index) =>
      geometry.toShown(points[quad * 8 + index * 2]!, points[quad * 8 + index * 2 + 1]!),
    )
    const xs = shown.map(([x]) => x - left)
    // Turns the axis upwards: with the bottom at 260, a point shown at 210 lies 50 above it.
    const ys = shown.map(([, y]) => bottom - y)
    // Smallest and largest values make the box, so the order in which a program wrote the four
    // corners doesn't matter.
    return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
  })
}
