/*
 * Rewrites a page's content so that text, pictures, paths and forms under the regions are taken
 * out, and collects what was lost. The exported class holds what all nested streams share:
 * findings, fonts, line positions and a counter for names. Each stream gets its own pass, which
 * follows the graphics and text state operator by operator, copies untouched bytes as they are and
 * replaces single operations. Forms and soft masks lead back into the class with the current
 * state, one level deeper. A checking pass skips paths and gradients and only counts pictures that
 * aren't cleared yet.
 */
import { joinChunks } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  type Box,
  combine,
  type ContentOperation,
  deflate,
  isDict,
  isName,
  latin1Bytes,
  type Matrix,
  matrixOf,
  movedBox,
  PdfDict,
  type PdfFile,
  PdfName,
  PdfRef,
  PdfStream,
  PdfString,
  type PdfValue,
  readBox,
  readContent,
  type ShownGlyph,
  writeValue,
} from '@/kernels/pdf-core'
import { numbers } from '../drawing'
import { isWithin, meets } from './geometry'
import { clearedImage, isCleared } from './image'
import { PathBuilder } from './path'
import { FontCache, type GraphicsState, initialState, TextPlace } from './text-state'

/**
 * The page has depth 0, so 24 forms within each other are followed and the next one fails. This
 * also ends a form that draws itself under a region.
 */
const deepestForm = 24
/**
 * These properties can repeat covered words as plain text, so they are dropped where marked
 * content was hit.
 */
const spoken = ['ActualText', 'Alt', 'E']

/** What one page loses. */
export interface RedactionFindings {
  /** Signs that were taken out, and pictures or drawings that still show something. */
  removed: number
  /** The text under each region, line by line. */
  readonly texts: string[]
  /** Marked content that lost something, by its number on the page. */
  readonly marked: Set<number>
  /** Fonts that are drawings, of which signs were taken out. */
  readonly drawnFonts: Set<number>
  /** Pictures, drawings and fonts that were replaced, by their objects. */
  readonly replaced: Set<number>
}

/**
 * When isChanged is false, the other two members are the very ones passed in, and the caller can
 * keep its object.
 */
interface Rewritten {
  readonly content: Uint8Array
  readonly resources: PdfDict
  readonly isChanged: boolean
}

interface MarkedContent {
  /** Where its beginning stands in the output; it's rewritten when something within is taken out. */
  readonly index: number
  readonly tag: PdfValue
  readonly properties: PdfValue
  isHit: boolean
}

/** Takes out of a page's content what lies under some regions. */
export class ContentRedactor {
  readonly findings: RedactionFindings = {
    removed: 0,
    texts: [],
    marked: new Set(),
    drawnFonts: new Set(),
    replaced: new Set(),
  }
  private readonly fonts: FontCache
  /** How far the line that a region's text ended on is from the page's corner. */
  private readonly lines: number[] = []
  private named = 0

  constructor(
    private readonly file: PdfFile,
    private readonly pageNumber: number,
    private readonly regions: readonly Box[],
    /** Only looks for what is left. */
    private readonly onlyChecks = false,
  ) {
    this.fonts = new FontCache(file)
    // Each region starts with an empty text, so the list keeps the order of the regions even where
    // nothing is found.
    this.findings.texts.push(...regions.map(() => ''))
  }

  /**
   * Passes call this again for nested forms, handing on their state, in which the matrix already
   * includes the form's own.
   */
  rewrite(bytes: Uint8Array, resources: PdfDict, state: GraphicsState = initialState(), depth = 0): Rewritten {
    return new Pass(this, bytes, resources, state, depth).run()
  }

  /**
   * The failure is returned and not thrown; callers put the throw in front.
   */
  unreadable(kind: string): KernelFailure {
    return new KernelFailure(
      'NotSupported',
      `Page ${this.pageNumber} has ${kind} that can't be redacted. Nothing was changed.`,
    )
  }

  /**
   * One counter serves the page and its nested forms, so replacements don't clash where a form
   * uses the resources of its parent.
   */
  newName(): string {
    return `Redacted${++this.named}`
  }

  /** Notes the text of a sign that a region covers, on a line so far from the page's corner. */
  noteText(region: number, text: string, line: number, height: number): void {
    // A shift of more than half the height starts a new line: at height 12, going from 700 to 706
    // stays on the line, 707 breaks it. A region's first sign has no earlier line and gets no
    // break.
    const isNext = Math.abs(line - (this.lines[region] ?? line)) > height / 2
    this.findings.texts[region] += (isNext ? '\n' : '') + text
    this.lines[region] = line
  }

  /** @internal for the passes over the page's content */
  get context() {
    const { file, regions, onlyChecks, fonts, findings } = this
    return { file, regions, onlyChecks, fonts, findings }
  }
}

/** One content stream: the page's own, or that of a form within it. */
class Pass {
  private readonly file: PdfFile
  private readonly regions: readonly Box[]
  private readonly findings: RedactionFindings
  private readonly stack: GraphicsState[] = []
  private readonly place = new TextPlace()
  /**
   * Strings are parts written anew, byte arrays are stretches of the input.
   */
  private readonly output: (string | Uint8Array)[] = []
  /**
   * The innermost comes last. Marked content without a properties dictionary is held as undefined,
   * so that each EMC still takes off its own beginning.
   */
  private readonly marks: (MarkedContent | undefined)[] = []
  private path = new PathBuilder()
  private clips: 'W' | 'W*' | undefined
  /**
   * Input before this offset is already copied or replaced, so replacements have to come in the
   * order of the stream.
   */
  private copied = 0
  private isChanged = false
  /** After a text whose font can't be read, the place of the next one on the line isn't known. */
  private isLost = false

  constructor(
    private readonly owner: ContentRedactor,
    private readonly bytes: Uint8Array,
    private resources: PdfDict,
    private state: GraphicsState,
    private readonly depth: number,
  ) {
    ;({ file: this.file, regions: this.regions, findings: this.findings } = owner.context)
  }

  run(): Rewritten {
    for (const operation of readContent(this.bytes)) this.step(operation)
    // Splitting off the beginnings of marked content isn't a change by itself; the pieces are
    // dropped and the input is returned.
    if (!this.isChanged) return { content: this.bytes, resources: this.resources, isChanged: false }
    this.output.push(this.bytes.subarray(this.copied))
    const content = joinChunks(this.output.map((part) => (typeof part === 'string' ? latin1Bytes(part) : part)))
    return { content, resources: this.resources, isChanged: true }
  }

  private set(changes: Partial<GraphicsState>): void {
    // A new object is made each time, so that states saved by q or handed to a form stay as they
    // were.
    this.state = { ...this.state, ...changes }
  }

  private replace({ start, end }: { start: number; end: number }, text: string): void {
    // With 10 bytes copied and an operation from 25 to 40, bytes 10 to 25 go out as they are, then
    // the text, and copying resumes at 40.
    this.output.push(this.bytes.subarray(this.copied, start), text)
    this.copied = end
    this.isChanged = true
  }

  /** Notes that something was taken out, for the texts that stand for marked content. */
  private hit(): void {
    // Outer marks are hit too, because what was taken out lay within them as well.
    for (const mark of this.marks) if (mark) mark.isHit = true
  }

  private resource(kind: string, name: PdfValue | undefined): PdfValue {
    // The entry is returned unresolved, since callers need the reference to note the object's
    // number.
    return isName(name) ? (this.file.dict(this.resources.raw(kind))?.raw(name.text) ?? null) : null
  }

  private addResource(kind: string, value: PdfValue): string {
    const name = this.owner.newName()
    // Both dictionaries are copied, as others may share them; later lookups in this pass already
    // see the new entry.
    const own = (this.file.dict(this.resources.raw(kind)) ?? new PdfDict()).copy({ [name]: value })
    this.resources = this.resources.copy({ [kind]: own })
    return name
  }

  private step(operation: ContentOperation): void {
    const { operator, operands, start } = operation
    // Operators that the path takes in need no state here; paint writes them anew if the path is
    // hit.
    if (this.path.add(operator, operands, start)) return
    const [a, b, c, d, e, f] = operands.map((value) => (typeof value === 'number' ? value : 0))
    const { place, state } = this
    switch (operator) {
      case 'q':
        this.stack.push(state)
        break
      case 'Q':
        // One too many on a page does nothing, but would end what is written around the page's content.
        if (!this.stack.length && !this.depth) this.replace(operation, '')
        // With nothing saved, the current state stays in force.
        this.state = this.stack.pop() ?? state
        break
      case 'cm':
        this.set({ matrix: combine([a!, b!, c!, d!, e!, f!], state.matrix) })
        break
      case 'w':
        this.set({ lineWidth: a! })
        break
      case 'Tf': {
        const fontValue = this.resource('Font', operands[0])
        this.set({ font: this.owner.context.fonts.get(fontValue), fontValue, size: b! })
        break
      }
      case 'Tc':
        this.set({ charSpace: a! })
        break
      case 'Tw':
        this.set({ wordSpace: a! })
        break
      case 'Tz':
        // The operand is a percentage: 50 becomes 0.5.
        this.set({ stretch: a! / 100 })
        break
      case 'TL':
        this.set({ leading: a! })
        break
      case 'Ts':
        this.set({ rise: a! })
        break
      case 'BT':
        place.set([1, 0, 0, 1, 0, 0])
        this.isLost = false
        break
      case 'Tm':
        place.set([a!, b!, c!, d!, e!, f!])
        this.isLost = false
        break
      case 'Td':
      case 'TD':
        // TD sets the leading as well: 0 -14 TD makes it 14 for each later T*.
        if (operator === 'TD') this.set({ leading: -b! })
        place.nextLine(a!, b!)
        this.isLost = false
        break
      case 'T*':
        this.nextLine()
        break
      case 'Tj':
      case 'TJ':
        this.showText(operation, operands[0] ?? null, '')
        break
      case "'":
        this.nextLine()
        // The replacement is a TJ, which doesn't change lines, so the move has to be written
        // before it.
        this.showText(operation, operands[0] ?? null, 'T*\n')
        break
      case '"':
        this.set({ wordSpace: a!, charSpace: b! })
        this.nextLine()
        // The spacings outlast this operator, so they are written out as operators of their own.
        this.showText(operation, operands[2] ?? null, `${numbers(a!)} Tw ${numbers(b!)} Tc T*\n`)
        break
      case 'W':
      case 'W*':
        // A clip takes effect only with the operator that ends the path, so it is remembered until
        // paint.
        this.clips = operator
        break
      case 'S':
      case 's':
      case 'f':
      case 'F':
      case 'f*':
      case 'B':
      case 'B*':
      case 'b':
      case 'b*':
      case 'n':
        this.paint(operation)
        break
      case 'Do':
        this.draw(operation)
        break
      case 'BI':
        this.drawImage(operation, operation.image!, null)
        break
      case 'sh':
        this.shade(operation)
        break
      case 'gs':
        this.applySettings(operation)
        break
      case 'scn':
      case 'SCN': {
        const name = operands.at(-1)
        // The name follows any colour components; without one, a plain colour is set and the
        // pattern ends.
        this.set({ [operator === 'scn' ? 'pattern' : 'linePattern']: isName(name) ? name.text : undefined })
        break
      }
      case 'g':
      case 'rg':
      case 'k':
      case 'cs':
      case 'sc':
        this.set({ pattern: undefined })
        break
      case 'G':
      case 'RG':
      case 'K':
      case 'CS':
      case 'SC':
        this.set({ linePattern: undefined })
        break
      case 'BDC':
      case 'BMC':
        this.beginMarked(operation)
        break
      case 'EMC':
        this.endMarked()
        break
    }
  }

  private nextLine(): void {
    this.place.nextLine(0, -this.state.leading)
    this.isLost = false
  }

  private showText(operation: ContentOperation, shown: PdfValue, before: string): void {
    const { state, place, regions, findings } = this
    const { font, size, stretch } = state
    const parts = Array.isArray(shown) ? (shown as readonly PdfValue[]) : [shown]
    // The stretch applies to horizontal writing alone.
    const move = (distance: number) =>
      font?.isVertical ? place.advance(0, distance) : place.advance(distance * stretch, 0)
    if (!parts.some((part) => part instanceof PdfString && part.bytes.length)) {
      // A gap alone moves what follows too.
      for (const part of parts) if (typeof part === 'number') move((-part / 1000) * size)
      return
    }
    // Once the place is lost, even text in a readable font is treated like this until an operator
    // sets the place again.
    if (!font || this.isLost) {
      this.passUnreadable()
      return
    }
    const [a, b, c, d, x, y] = combine(place.matrix, state.matrix)
    // This is the baseline's distance from the corner, measured across the writing direction, so
    // that signs on one slanted line share a value. For upright text it is simply y.
    const line = (a * y - b * x) / (Math.hypot(a, b) || 1)
    const height = Math.hypot(c, d) * size
    const kept: (PdfString | number)[] = []
    let isHit = false
    const addGap = (gap: number) => {
      const last = kept.at(-1)
      // Neighbouring gaps are summed, so a run of removed signs leaves a single number.
      if (typeof last === 'number') kept[kept.length - 1] = last + gap
      else kept.push(gap)
    }
    for (const part of parts) {
      if (typeof part === 'number') {
        // Gaps count in thousandths of the size and backwards: -250 at size 12 moves on by 3.
        move((-part / 1000) * size)
        addGap(part)
        continue
      }
      if (!(part instanceof PdfString)) continue
      let run = -1
      const glyphs = font.glyphs(part.bytes)
      const flush = (end: number) => {
        // The run is the first byte of a stretch that stays, or -1 when none is open.
        if (run >= 0) kept.push(new PdfString(part.bytes.subarray(run, end), true))
        run = -1
      }
      for (const glyph of glyphs) {
        const step = glyph.advance * size + state.charSpace + (glyph.isWordSpace ? state.wordSpace : 0)
        const box = this.glyphBox(glyph)
        const region = regions.findIndex((entry) => meets(box, entry))
        if (region >= 0) {
          flush(glyph.start)
          // The gap is as wide as the sign was, so what follows keeps its place. An advance of 0.5
          // at size 12 without spacing is a step of 6 and gives -500.
          addGap(size ? (-step * 1000) / size : 0)
          this.owner.noteText(region, glyph.text ?? ' ', line, height)
          // Blank signs aren't counted, but signs whose text is unknown are.
          if (glyph.text?.trim() !== '') findings.removed++
          isHit = true
        } else if (run < 0) run = glyph.start
        move(step)
      }
      flush(part.bytes.length)
    }
    // The place has moved on by now, which later text relies on even when nothing is rewritten.
    if (!isHit) return
    this.hit()
    if (font.isDrawn && state.fontValue instanceof PdfRef) findings.drawnFonts.add(state.fontValue.number)
    const rounded = kept.map((part) => (typeof part === 'number' ? Math.round(part * 1000) / 1000 : part))
    this.replace(operation, `${before}${writeValue(rounded)} TJ`)
  }

  /**
   * The middle of a sign on the page, without which it can't be read. Who draws over a word touches the letters around it,
   * which stay.
   */
  private glyphBox({ advance, origin, reach }: ShownGlyph): readonly number[] {
    const { size, stretch, rise, matrix } = this.state
    const [low, high] = reach
    // With an origin, the sign is centred across the line and reaches from 0 to its advance along
    // it. Otherwise a least width of 0.01 gives signs without an advance an area that can be hit.
    const [left, bottom, right, top] = origin ? [-0.5, advance, 0.5, 0] : [0, low, Math.max(advance, 0.01), high]
    // A quarter goes from each side: an advance of 0.6 leaves 0.15 to 0.45, and a region that
    // touches less than that takes nothing.
    const [x, y] = [(right - left) / 4, (top - bottom) / 4]
    const toText: Matrix = [size * stretch, 0, 0, size, 0, rise]
    return movedBox(combine(combine(toText, this.place.matrix), matrix), [left + x, bottom + y, right - x, top - y])
  }

  /** A text whose letters can't be placed: fine as long as its line stays clear of the regions. */
  private passUnreadable(): void {
    this.isLost = true
    const { size, matrix, rise } = this.state
    const far = 1e5
    // The width is unknown, so a band from the current place onwards, 100000 times the size long,
    // stands for the text. A region that meets it makes the whole redaction fail.
    const line = movedBox(combine([size || 1, 0, 0, size || 1, 0, rise], combine(this.place.matrix, matrix)), [
      0,
      -0.2,
      far,
      0.8,
    ])
    if (this.regions.some((region) => meets(line, region))) throw this.owner.unreadable('text in an unknown encoding')
  }

  private paint(operation: ContentOperation): void {
    const { path, clips, regions, state } = this
    const { operator } = operation
    // Path and clip end here in any case, so they are reset before the early returns; otherwise
    // they would leak into the next path.
    this.path = new PathBuilder()
    this.clips = undefined
    if (path.isEmpty) return
    // B and b stroke and fill, while n does neither and may only set a clip.
    const strokes = /^[SsBb]/.test(operator)
    const fills = /^[fFBb]/.test(operator)
    const width = strokes ? state.lineWidth : 0
    const hits = regions.filter((region) => path.meets(region, state.matrix, width))
    // A plain rectangle tells nothing about what is drawn within it.
    if (!hits.length || (clips && path.isRectangle && !fills && !strokes)) return
    if (this.owner.context.onlyChecks) return
    const patterns = [fills && state.pattern, strokes && state.linePattern]
    // Cutting the area would leave such a pattern's words in the file, so it is refused.
    if (patterns.some((name) => name && this.isTelling(name))) {
      throw this.owner.unreadable('a pattern of text or pictures')
    }
    const evenOdd = operator.includes('*')
    const areas = fills || clips ? path.areasWithout(hits, state.matrix) : ''
    let text = ''
    if (fills) text += `${areas}${evenOdd ? 'f*' : 'f'}\n`
    if (strokes) text += `${path.linesWithout(hits, state.matrix, /^[sb]/.test(operator), state.lineWidth)}S\n`
    // The clip comes last because it holds for what follows, not for the painting of its own path.
    // When no area is left, a lone move gives W a path to work on.
    if (clips) text += `${areas || '0 0 m\n'}${clips} n\n`
    this.hit()
    // The replacement starts at the path's first operator, since its building is written anew too.
    this.replace({ start: path.start, end: operation.end }, text)
  }

  /** Whether a pattern could repeat words or pictures. */
  private isTelling(name: string): boolean {
    const pattern = this.file.get(this.resource('Pattern', PdfName.of(name)))
    // A pattern that isn't a stream, such as a gradient, has no operators to look through.
    if (!(pattern instanceof PdfStream)) return false
    for (const { operator } of readContent(this.file.decode(pattern).data)) {
      if (['Tj', 'TJ', "'", '"', 'Do', 'BI'].includes(operator)) return true
    }
    return false
  }

  private draw(operation: ContentOperation): void {
    const value = this.resource('XObject', operation.operands[0])
    const drawn = this.file.get(value)
    if (!(drawn instanceof PdfStream)) return
    if (isName(drawn.dict.raw('Subtype'), 'Image')) this.drawImage(operation, drawn, value)
    else if (isName(drawn.dict.raw('Subtype'), 'Form')) {
      const form = this.redactedForm(drawn, value)
      if (form) this.replace(operation, `/${this.addResource('XObject', form)} Do`)
    }
  }

  private drawImage(operation: ContentOperation, image: PdfStream, value: PdfValue): void {
    const { file, regions, state, findings } = this
    // A picture fills the unit square, so the matrix alone tells its place on the page.
    const box = movedBox(state.matrix, [0, 0, 1, 1])
    const hits = regions.filter((region) => meets(box, region))
    if (!hits.length) return
    const isInline = operation.operator === 'BI'
    if (this.owner.context.onlyChecks) {
      if (!isCleared(file, image, hits, state.matrix)) findings.removed++
      return
    }
    this.hit()
    if (value instanceof PdfRef) findings.replaced.add(value.number)
    // One region has to cover the whole picture; where several only do so together, its pixels are
    // cleared instead.
    if (hits.some((region) => isWithin(box, region))) {
      this.replace(operation, '')
      return
    }
    const space = image.dict.raw('ColorSpace')
    // An inline picture can name a colour space from the resources around it. As an object of its
    // own it couldn't look that up, so the value found is put into its dictionary.
    const named = isInline && isName(space) ? this.resource('ColorSpace', space) : null
    const whole = named === null ? image : new PdfStream(image.dict.copy({ ColorSpace: named }), image.data)
    const cleared = clearedImage(file, whole, hits, state.matrix)
    if (!cleared) throw this.owner.unreadable('a picture in an unknown format')
    this.replace(operation, `/${this.addResource('XObject', cleared)} Do`)
  }

  /** A private copy of a form without what lies under the regions; undefined when it has nothing there. */
  private redactedForm(form: PdfStream, value: PdfValue): PdfRef | undefined {
    const { file, state, regions, findings, depth } = this
    const { dict } = form
    const matrix = combine(matrixOf(file, dict.raw('Matrix')), state.matrix)
    const box = readBox(file, dict.raw('BBox'))
    // A form without a readable box is gone through anyway. The depth is tested after this, so
    // forms clear of the regions don't fail for their nesting.
    if (box && !regions.some((region) => meets(movedBox(matrix, box), region))) return undefined
    if (depth >= deepestForm) throw this.owner.unreadable('a drawing that is nested too deeply')
    // A form without resources uses those of the stream that draws it.
    const resources = file.dict(dict.raw('Resources')) ?? this.resources
    const inner = this.owner.rewrite(file.decode(form).data, resources, { ...state, matrix }, depth + 1)
    if (!inner.isChanged) return undefined
    this.hit()
    if (value instanceof PdfRef) findings.replaced.add(value.number)
    // Old decode parameters don't fit the newly deflated data, and private data or metadata may
    // still describe what was taken out.
    const own = dict.copy({
      Resources: inner.resources,
      Filter: PdfName.of('FlateDecode'),
      DecodeParms: undefined,
      PieceInfo: undefined,
      Metadata: undefined,
      LastModified: undefined,
    })
    return file.add(new PdfStream(own, deflate(inner.content)))
  }

  /** A colour gradient fills everything within the clip: the regions are cut out of that. */
  private shade(operation: ContentOperation): void {
    if (this.owner.context.onlyChecks) return
    const { matrix } = this.state
    const whole = new PathBuilder()
    const far = 1e5
    // A square reaching 100000 units each way from the origin stands for the unbounded area of the
    // gradient.
    whole.add('re', [-far, -far, far * 2, far * 2], 0)
    const [name] = operation.operands
    // The clip is enclosed in q and Q, so that it ends with the gradient.
    this.replace(operation, `q\n${whole.areasWithout(this.regions, matrix)}W n\n${writeValue(name ?? null)} sh\nQ`)
  }

  /** A soft mask is a drawing too. */
  private applySettings(operation: ContentOperation): void {
    const { file } = this
    const settings = file.dict(this.resource('ExtGState', operation.operands[0]))
    if (!settings) return
    const width = file.number(settings.raw('LW'))
    // Width and font can be set here as by w and Tf, and later measurements depend on them.
    if (width !== undefined) this.set({ lineWidth: width })
    const font = file.list(settings.raw('Font'))
    if (font.length === 2) {
      this.set({ font: this.owner.context.fonts.get(font[0]!), fontValue: font[0]!, size: file.number(font[1]) ?? 0 })
    }
    const mask = file.get(settings.raw('SMask'))
    const group = isDict(mask) ? file.get(mask.raw('G')) : null
    if (!isDict(mask) || !(group instanceof PdfStream)) return
    // The mask is placed by the matrix in force at this operator, so it is redacted now and not
    // when something is painted.
    const redacted = this.redactedForm(group, mask.raw('G'))
    if (!redacted) return
    const own = settings.copy({ SMask: mask.copy({ G: redacted }) })
    this.replace(operation, `/${this.addResource('ExtGState', own)} gs`)
  }

  private beginMarked(operation: ContentOperation): void {
    const [tag = null, properties = null] = operation.operands
    // The properties stand in the operator itself or are named in the resources; BMC has none.
    const dict = isName(properties) ? this.file.dict(this.resource('Properties', properties)) : properties
    if (!isDict(dict)) {
      this.marks.push(undefined)
      return
    }
    // Its beginning becomes a piece of its own, to be written anew where that is needed.
    this.output.push(
      this.bytes.subarray(this.copied, operation.start),
      this.bytes.subarray(operation.start, operation.end),
    )
    this.copied = operation.end
    this.marks.push({ index: this.output.length - 1, tag, properties: dict, isHit: false })
  }

  private endMarked(): void {
    const mark = this.marks.pop()
    // A surplus EMC finds no mark and changes nothing.
    if (!mark?.isHit || !isDict(mark.properties)) return
    const number = this.file.number(mark.properties.raw('MCID'))
    if (number !== undefined) this.findings.marked.add(number)
    if (!spoken.some((key) => (mark.properties as PdfDict).has(key))) return
    const silent = mark.properties.copy(Object.fromEntries(spoken.map((key) => [key, undefined])))
    // The index still fits, because the output only grows at its end. The properties are written
    // out in full, even where the input gave a name.
    this.output[mark.index] = `${writeValue(mark.tag)} ${writeValue(silent)} BDC`
    this.isChanged = true
  }
}
