/*
 * Writes a sheet's pictures, shapes, charts and slicers into its drawing part and keeps the markup
 * of what did not change. First it is decided whether there is anything to do and whether a part
 * must be made; then one writer walks the anchors in the source, copies, patches or drops each,
 * and appends the rest as new anchors. Old and new records are compared by identity first, then by
 * content. The walk gathers state, such as kept members of groups, that the appending needs, so
 * the two cannot change places.
 */
import { addExtendedChart, withoutParts } from '@/graphics/charts'
import { drawingmlCustomGeometryXml } from '@/graphics/shapes'
import {
  attributeText,
  declaredPrefixes,
  EMU_PER_PIXEL,
  EMU_PER_POINT,
  escapeXml10Attribute,
  escapeXml10Text,
  officeNamespace,
  type PackageEditor,
  parseDataUrl,
  repairMissingNamespaceDeclarations,
} from '@/ooxml'
import {
  type ChartData,
  type ChartRecord,
  type DrawingRecord,
  type DrawingStyle,
  fromBack,
  isChart,
  isLineShape,
  type ObjectAnchor,
  roomAroundWords,
  type SheetObject,
  type SlicerRecord,
} from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'
import { beginsRightToLeft } from '@/text/scripts'
import { sideText } from '../package/damaged-part'
import { sourceElement } from '../package/write/source-element'
import { descendantsOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import type { Sheet } from '../store'
import { writeChart } from './chart-writer'
import { writeDrawingColor } from './drawing-color'
import { presetOf, readAnchor } from './drawing-reader'
import { type SheetGeometry } from './sheet-geometry'

const SHEET_DRAWING = officeNamespace('xdr')
const DRAWING = officeNamespace('a')
const CHART = officeNamespace('c')
const NEWER_CHART = officeNamespace('cx')
const SLICER = officeNamespace('sle')
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
/**
 * Serves for a new part and also as the source when the editor has no text for a present one.
 */
const EMPTY_DRAWING = `${HEAD}<xdr:wsDr xmlns:xdr="${SHEET_DRAWING}" xmlns:a="${DRAWING}"></xdr:wsDr>`

/** What the writer asks of the workbook. */
export interface DrawingSources {
  readonly geometry: SheetGeometry
  /** The sizes of rows and columns when the drawing was written last. */
  readonly before: SheetGeometry
  chartData(chart: ChartRecord): ChartData | undefined
  /** The name by which a chart's part knows its pivot table. */
  pivotSource(chart: ChartRecord): string | undefined
  /** By the names that the file has. */
  pivotSourceBefore(chart: ChartRecord): string | undefined
  /** The chart of the file that a copied one began as: its part, and what was read from it. */
  origin(chart: ChartRecord): { readonly text: string; readonly record: ChartRecord } | undefined
  /** Bytes of pictures that are held elsewhere, by asset id. */
  asset(id: string): Uint8Array | undefined
}

/**
 * Writes the pictures, shapes and charts of a sheet that changed. Gives the id of the relationship by which the sheet
 * must name its drawing, when it has a new one.
 */
export function writeDrawing(
  editor: PackageEditor,
  path: string,
  sheet: Sheet,
  before: Sheet,
  sources: DrawingSources,
): string | undefined {
  const { drawings, charts, slicers } = sheet.settings
  const old = before.settings
  // Lists are compared by identity, so an edit is noticed here only if it gives a new list.
  const isSame = drawings === old.drawings && charts === old.charts && slicers === old.slicers
  // Even with the same objects the work goes on when cells or columns changed, as the end corner
  // of an anchor depends on the sizes around it; see withSize.
  if (isSame && sheet.cells === before.cells && sheet.columns === before.columns) return undefined
  const present = editor.relatedPart(path, 'drawing')
  // A sheet without a part gets none as long as it has no objects. One that lost its last object
  // keeps its part, without that object's anchor.
  if (!present && !drawings.length && !charts.length && !slicers.length) return undefined
  const part = present ?? editor.freePath('xl/drawings/drawing%.xml')
  if (!present) {
    const contentType = 'application/vnd.openxmlformats-officedocument.drawing+xml'
    // The empty part goes in first, and from here on new and present parts are treated alike.
    editor.add({ path: part, contentType, content: EMPTY_DRAWING })
  }
  // New anchors are appended in the order given here, and the reader counts layers in the order of
  // the anchors, so the list has to run from back to front.
  const text = new DrawingWriter(editor, part, sources).write(
    fromBack(charts, drawings),
    [...old.drawings, ...old.charts],
    slicers,
    old.slicers,
  )
  // Some programs declare prefixes where they use them only.
  if (text !== sideText(editor, part)) editor.write(part, repairMissingNamespaceDeclarations(text))
  return present ? undefined : editor.relate(path, 'drawing', part)
}

/**
 * Looks two levels down, through the choice or fallback of the wrapper, and takes the first anchor
 * there. Without one the wrapper itself comes back.
 */
const anchorIn = (wrapper: XmlNode) =>
  wrapper.children.flatMap(({ children }) => children).find(({ name }) => name.endsWith('Anchor')) ?? wrapper

/**
 * One instance writes one part once. The offsets of the nodes all count in the source text, which
 * stays as it was read; the result is put together from slices of it, so whatever no method
 * touches comes out character for character.
 */
class DrawingWriter {
  private readonly source: string
  private readonly root: XmlNode
  /**
   * The highest object number so far. Each new object takes the next one, so the first gets at
   * least 2 and none clashes with a number in the part.
   */
  private highest = 1
  /** The numbers of objects in the part, by id. */
  private readonly numbers = new Map<string, string>()

  constructor(
    private readonly editor: PackageEditor,
    private readonly part: string,
    private readonly sources: DrawingSources,
  ) {
    this.source = sideText(editor, part) ?? EMPTY_DRAWING
    this.root = parseXmlTree(this.source)
    for (const { attributes } of descendantsOf(this.root, 'xdr:cNvPr')) {
      // An id that is no number counts as 0, where NaN would spoil the maximum.
      this.highest = Math.max(this.highest, Number(attributes.id) || 0)
    }
  }

  /**
   * Builds the part in three steps: the present anchors in their order, then slicers that have
   * none yet, then the objects and groups that are left. An object must enter the written set once
   * its markup is in the content, or the last step would add it a second time.
   */
  write(
    objects: readonly SheetObject[],
    before: readonly SheetObject[],
    slicers: readonly SlicerRecord[],
    oldSlicers: readonly SlicerRecord[],
  ): string {
    const old = new Map(before.map((object) => [object.id, object]))
    const now = new Map(objects.map((object) => [object.id, object]))
    const written = new Set<string>()
    let content = ''
    let at = this.root.contentStart
    for (const anchor of this.root.children) {
      // Whatever stands between two anchors, such as line breaks, is copied as it is, even when
      // the anchor after it goes.
      const between = this.source.slice(at, anchor.start)
      at = anchor.end
      const held = this.objectsOf(anchor, old)
      // An anchor in which no reported object is found counts as unchanged too, since every holds
      // for an empty list. That is how content unknown to the records survives.
      const stays = held.every((object) => now.get(object.id) === object)
      content += between
      const [slicer] = [...descendantsOf(anchor, 'sle:slicer')]
      // Slicers are matched by name, not by number, and leave the loop here.
      if (slicer) {
        content += this.slicerAnchor(anchor, slicer.attributes.name ?? '', slicers, oldSlicers)
        continue
      }
      if (stays) {
        // An untouched object may still need another end corner after rows or columns changed
        // size.
        content += this.withSize(anchor, this.source.slice(anchor.start, anchor.end))
        for (const { id } of held) written.add(id)
        continue
      }
      const [only] = held
      // Only an object outside a group can be patched in its anchor. Even a group of one goes the
      // longer way below, as its markup lies inside the group's element.
      const isSingle = held.length === 1 && !(only as DrawingRecord).groupId
      const next = isSingle ? now.get(only!.id) : undefined
      // An object that has joined a group gives up its own anchor: its markup is put by in
      // keepSource and comes out again with the group at the end.
      if (next && !(next as DrawingRecord).groupId) {
        // Controls have an anchor for programs that know them, wrapped with nothing for others.
        const inner = anchor.name === 'mc:AlternateContent' ? anchorIn(anchor) : anchor
        content +=
          this.source.slice(anchor.start, inner.start) +
          this.patchAnchor(inner, next, only!) +
          this.source.slice(inner.end, anchor.end)
        written.add(next.id)
      } else if (isSingle && !next) this.dropParts(anchor)
      else {
        // Has to come before a group is written, because element gives out the markup kept here in
        // place of new markup.
        for (const object of held) this.keepSource(anchor, object, now.get(object.id))
        // Groups of which something changed are written anew in their place, those that got other members below.
        const groupOf = (object: SheetObject) => (isChart(object) ? undefined : object.groupId)
        for (const groupId of new Set(held.map(groupOf))) {
          // If A and B were grouped and B has left the group, the group is written here with A
          // alone, and B gets an anchor of its own at the end.
          const members = groupId === undefined ? [] : objects.filter((one) => groupOf(one) === groupId)
          if (!members.length || !members.every(({ id }) => held.some((one) => one.id === id))) continue
          content += this.group(members as readonly DrawingRecord[])
          for (const { id } of members) written.add(id)
        }
      }
    }
    // The names come from the source and not from the old records, so a slicer whose anchor is
    // there already is not added twice.
    const knownSlicers = new Set(
      Array.from(descendantsOf(this.root, 'sle:slicer'), ({ attributes }) => attributes.name),
    )
    for (const slicer of slicers) {
      if (!knownSlicers.has(slicer.name)) content += this.newAnchor(slicer.anchor, this.slicer(slicer))
    }
    // New objects, objects that joined or left a group, and the members of groups that could not
    // be written in their old place.
    const left = objects.filter(({ id }) => !written.has(id))
    const groups = new Set<string>()
    for (const object of left) {
      const groupId = isChart(object) ? undefined : object.groupId
      if (groupId === undefined) content += this.newAnchor(object.anchor, this.element(object))
      else if (!groups.has(groupId)) {
        groups.add(groupId)
        // The whole group is written where its first member comes up, so it takes that member's
        // place in the stack.
        content += this.group(left.filter((one): one is DrawingRecord => !isChart(one) && one.groupId === groupId))
      }
    }
    const end = this.source.slice(at, this.root.contentEnd)
    // A root without content may be a single self-closing tag. Its content bounds then meet right
    // behind that tag, so the last two characters give way to a plain bracket and an end tag is
    // added.
    const root =
      this.root.contentStart === this.root.contentEnd && this.source.slice(0, this.root.contentStart).endsWith('/>')
    const open = root
      ? `${this.source.slice(0, this.root.contentStart - 2)}>`
      : this.source.slice(0, this.root.contentStart)
    return open + content + end + (root ? '</xdr:wsDr>' : this.source.slice(this.root.contentEnd))
  }

  /** The anchor of a slicer where it stands now; empty when the slicer is gone. */
  private slicerAnchor(
    anchor: XmlNode,
    name: string,
    slicers: readonly SlicerRecord[],
    before: readonly SlicerRecord[],
  ): string {
    const text = this.source.slice(anchor.start, anchor.end)
    const old = before.find((slicer) => slicer.name === name)
    const now = slicers.find((slicer) => slicer.name === name)
    // A slicer that the records did not have before is not theirs to change or remove.
    if (!old) return text
    if (!now) return ''
    if (JSON.stringify(now.anchor) === JSON.stringify(old.anchor)) return this.withSize(anchor, text)
    // The old place is dropped whatever its kind, and everything else is copied into an anchor
    // between two cells.
    const rest = anchor.children.filter((node) => !['xdr:from', 'xdr:to', 'xdr:ext', 'xdr:pos'].includes(node.name))
    const content = rest.map((node) => this.source.slice(node.start, node.end)).join('')
    return `<xdr:twoCellAnchor editAs="oneCell">${this.corners(now.anchor)}${content}</xdr:twoCellAnchor>`
  }

  /** Programs that know no slicers show a plain box. */
  private slicer({ name, title = name, anchor }: SlicerRecord): string {
    const id = ++this.highest
    // The frame is for the plain box alone; the slicer's own graphic frame has an empty transform
    // and goes by the anchor. The record is made up just to bring the anchor along.
    const frame = this.transform({ id: '', type: 'shape', name, anchor })
    return (
      `<mc:AlternateContent${declaredPrefixes('mc')}><mc:Choice${declaredPrefixes('a14')} Requires="a14">` +
      `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${id}" name="${attributeText(name)}"/>` +
      '<xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>' +
      `<a:graphic><a:graphicData uri="${SLICER}"><sle:slicer xmlns:sle="${SLICER}" name="${attributeText(name)}"/>` +
      '</a:graphicData></a:graphic></xdr:graphicFrame></mc:Choice>' +
      '<mc:Fallback><xdr:sp macro="" textlink=""><xdr:nvSpPr><xdr:cNvPr id="0" name=""/><xdr:cNvSpPr/></xdr:nvSpPr>' +
      `<xdr:spPr>${frame}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr><xdr:txBody><a:bodyPr/><a:lstStyle/>` +
      `<a:p><a:r><a:rPr lang="en-US"/><a:t>${escapeXml10Text(title)}</a:t></a:r></a:p></xdr:txBody></xdr:sp></mc:Fallback></mc:AlternateContent>`
    )
  }

  /**
   * Markup of objects by id, filled by keepSource during the walk and given out by element.
   */
  private readonly members = new Map<string, string>()

  /** The reported objects that an anchor holds: their ids end in the file's number. */
  private objectsOf(anchor: XmlNode, old: ReadonlyMap<string, SheetObject>): SheetObject[] {
    // An object with the id "drawing-3-12" belongs to the anchor that holds the number 12. Numbers
    // within groups are gathered too, so one anchor can hold several objects.
    const numbers = new Set(Array.from(descendantsOf(anchor, 'xdr:cNvPr'), ({ attributes }) => attributes.id ?? ''))
    const held: SheetObject[] = []
    for (const object of old.values()) {
      const number = /-(\d+)$/.exec(object.id)?.[1]
      // An id of another form is not matched, even if it ends in a number.
      if (/^(?:drawing|chart)-\d+-\d+$/.test(object.id) && number !== undefined && numbers.has(number)) {
        held.push(object)
        this.numbers.set(object.id, number)
      }
    }
    return held
  }

  /** What the file has of a member of a group, with its changes. */
  private keepSource(anchor: XmlNode, object: SheetObject, next: SheetObject | undefined): void {
    // A deleted object needs no markup, and only drawings are put by.
    if (!next || isChart(next)) return
    const number = this.numbers.get(object.id)
    for (const name of ['xdr:pic', 'xdr:sp', 'xdr:cxnSp']) {
      for (const node of descendantsOf(anchor, name)) {
        // The first number within the element is its own.
        const own = [...descendantsOf(node, 'xdr:cNvPr')][0]?.attributes.id
        if (own !== number) continue
        const text = this.source.slice(node.start, node.end)
        // The changes go in at once, so element can give the text out as it is. A group later
        // replaces nothing but the transform.
        this.members.set(object.id, this.patchShape(text, next, object as DrawingRecord))
      }
    }
  }

  /** Removes the parts that only a deleted object used. */
  private dropParts(anchor: XmlNode): void {
    // A relationship goes only if the deleted anchor names it and the rest of the source does not,
    // so a picture that two objects show stays related.
    const rest = this.source.slice(0, anchor.start) + this.source.slice(anchor.end)
    for (const kind of ['chart', 'chartEx', 'image']) {
      for (const [id, target] of this.editor.relationshipsOf(this.part, kind)) {
        // The quotes on both sides keep rId1 from being found in rId12.
        const isNamed = (text: string) => new RegExp(`["']${id}["']`).test(text)
        if (!isNamed(this.source.slice(anchor.start, anchor.end)) || isNamed(rest)) continue
        this.editor.unrelate(this.part, id)
        // For a picture only the link goes: embed shares one media part between all objects with
        // the same bytes, so others may still need it.
        if (kind === 'image') continue
        // These parts are found through the chart's relationships, so they go before the chart
        // itself.
        for (const side of ['chartStyle', 'chartColorStyle', 'themeOverride']) {
          for (const [, part] of this.editor.relationshipsOf(target, side)) this.editor.remove(part)
        }
        this.editor.remove(target)
      }
    }
  }

  /**
   * Puts the changed markup of an object into its anchor and then sees to the place: an object
   * that moved gets new corners, any other just goes through withSize.
   */
  private patchAnchor(anchor: XmlNode, object: SheetObject, before: SheetObject): string {
    const isMoved = JSON.stringify(object.anchor) !== JSON.stringify(before.anchor)
    const element = sourceElement(this.source, anchor, anchor.name)
    for (const node of anchor.children) {
      // Charts of the newer kinds stand there twice: other programs show a text in their place.
      const isNewerChart = isChart(object) && node.name === 'mc:AlternateContent'
      if (!['xdr:pic', 'xdr:sp', 'xdr:cxnSp', 'xdr:graphicFrame'].includes(node.name) && !isNewerChart) continue
      const text = this.source.slice(node.start, node.end)
      element.setMarkup(
        node.name,
        isChart(object)
          ? this.patchChart(node, object, before as ChartRecord)
          : this.patchShape(text, object, before as DrawingRecord),
      )
    }
    if (!isMoved) return this.withSize(anchor, String(element))
    const content = anchor.children
      .filter(({ name }) => !['xdr:from', 'xdr:to', 'xdr:ext', 'xdr:pos'].includes(name))
      .map(({ name }) => name)
    // An anchor of another kind becomes one between two cells when its object moves.
    const text = String(element)
    // The offsets of the anchor's nodes fit the source only, not the text after setMarkup, so that
    // text is parsed again before its children are cut out.
    const inner = parseFragmentOf(text)
    const kept = inner.children
      .filter(({ name }) => content.includes(name))
      .map((node) => inner.text.slice(node.start, node.end))
    // How the object follows its cells is a setting of its own and survives the move.
    const editAs = anchor.attributes.editAs ? ` editAs="${anchor.attributes.editAs}"` : ''
    return `<xdr:twoCellAnchor${editAs}>${this.corners(object.anchor)}${kept.join('')}</xdr:twoCellAnchor>`
  }

  /**
   * Objects keep the size that they are seen with, so they end elsewhere once rows or columns have other sizes. They no
   * longer grow with the cells below them then: shown again, hidden rows would stretch them.
   */
  private withSize(outer: XmlNode, text: string): string {
    const anchor = outer.name === 'mc:AlternateContent' ? anchorIn(outer) : outer
    const { geometry, before } = this.sources
    // The same markup is measured with the old and the new sizes; if both give the same result,
    // the text stays.
    const size = readAnchor(anchor, before)
    const now = size && readAnchor(anchor, geometry)
    if (!size || !now || (size.width === now.width && size.height === now.height)) return text
    // Takes the end corner alone, so the start cell and its offsets stay as the file has them. The
    // pattern can run to the end of the text because corners gives the end corner last.
    const [end = ''] = /<xdr:to>.*/s.exec(this.corners(size)) ?? []
    return text
      .replace(/<xdr:to>.*?<\/xdr:to>/s, end)
      .replace(/<xdr:twoCellAnchor\b[^>]*/, (tag) =>
        /\beditAs="(?:oneCell|absolute)"/.test(tag) ? tag : withAttribute(tag, 'editAs', 'oneCell'),
      )
  }

  /**
   * A chart's content lives in a part of its own, which is written here when needed. The frame
   * that comes back for the drawing gets at most a new name.
   */
  private patchChart(node: XmlNode, chart: ChartRecord, before: ChartRecord): string {
    const [reference] = ['c:chart', 'cx:chart'].flatMap((name) =>
      [...descendantsOf(node, name)].map(({ attributes }) => attributes['r:id']),
    )
    const target = ['chart', 'chartEx']
      .flatMap((kind) => this.editor.relationshipsOf(this.part, kind))
      .find(([id]) => id === reference)?.[1]
    // The place is left out of the comparison, so a chart that was only moved does not have its
    // part rewritten.
    const { anchor: _, ...content } = chart
    const { anchor: __, ...old } = before
    const pivotSource = this.sources.pivotSource(chart)
    // The part names its pivot table, so another name there calls for writing even if the rest of
    // the chart is the same.
    const isOther = pivotSource !== this.sources.pivotSourceBefore(before)
    if (target && (isOther || JSON.stringify(content) !== JSON.stringify(old))) {
      const data = this.sources.chartData(chart)
      this.editor.write(target, writeChart(chart, data, this.editor.text(target), before, pivotSource))
    }
    return renamed(this.source.slice(node.start, node.end), chart.name, before.name)
  }

  /**
   * Starts from the present markup and replaces only the elements whose fields differ between the
   * two records, so properties that the record does not know are kept. The text may be a member of
   * a group as well as the object of a single anchor.
   */
  private patchShape(text: string, drawing: DrawingRecord, before: DrawingRecord): string {
    const { anchor: _, ...content } = drawing
    const { anchor: __, ...old } = before
    // The picture's data is compared directly, which keeps long data URLs out of both JSON texts.
    if (
      JSON.stringify({ ...content, data: '' }) === JSON.stringify({ ...old, data: '' }) &&
      drawing.data === before.data
    )
      return text
    // What the record says is written anew; text formats and the like of an untouched text stay.
    const { children, text: wrapped, start, end } = parseFragmentOf(text)
    // The fragment brings only children and outer bounds, so the element's name and the bounds of
    // its content are worked out from the text.
    const node = { name: /^<([\w:.-]+)/.exec(text)![1]!, children, start, end }
    const element = sourceElement(
      wrapped,
      {
        ...node,
        attributes: {},
        text: '',
        contentStart: contentStartOf(wrapped, start),
        contentEnd: wrapped.lastIndexOf('</', end - 1),
      },
      node.name,
    )
    const properties = children.find(({ name }) => name === 'xdr:spPr')
    const shape = sourceElement(wrapped, properties, 'xdr:spPr')
    const isGeometryOther = drawing.shapeType !== before.shapeType || drawing.customGeometry !== before.customGeometry
    if (drawing.type === 'shape' && isGeometryOther) {
      // The new geometry takes the place of the preset whichever kind it is, so a custom one that
      // is already there has to be cleared first.
      shape.setMarkup('a:custGeom', '').setMarkup('a:prstGeom', geometryXml(drawing), SHAPE_ORDER)
    }
    const isOther = (...names: readonly (keyof DrawingStyle)[]) =>
      names.some((name) => drawing.style?.[name] !== before.style?.[name])
    // A picture's opacity belongs to its blip and is dealt with further down.
    if (isOther('fill', 'fillEnabled', 'fillGradient', 'opacity') && drawing.type === 'shape') {
      // The properties may hold one fill only, so each kind is cleared before the new one goes in.
      // It is set in the place of the solid fill even when it is a gradient.
      for (const name of ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill'])
        shape.setMarkup(name, '')
      shape.setMarkup('a:solidFill', fillXml(drawing.style), SHAPE_ORDER)
    }
    if (isOther(...LINE_STYLES)) shape.setMarkup('a:ln', lineXml(drawing.style, drawing.shapeType), SHAPE_ORDER)
    if (isOther('shadow')) shape.setMarkup('a:effectLst', shadowXml(drawing.style), SHAPE_ORDER)
    // A mere move does not rewrite the transform, since outside a group the anchor says where the
    // object is.
    if (isOther('rotation', 'flipH', 'flipV')) shape.setMarkup('a:xfrm', this.transform(drawing), SHAPE_ORDER)
    element.setMarkup('xdr:spPr', String(shape))
    if (drawing.type === 'shape' && (drawing.text !== before.text || isOther(...TEXT_STYLES))) {
      // The body is replaced as a whole, with one format for all of its lines.
      element.setMarkup('xdr:txBody', textXml(drawing), ['xdr:nvSpPr', 'xdr:spPr', 'xdr:style', 'xdr:txBody'])
    }
    if (drawing.type === 'image' && (drawing.data !== before.data || isOther('opacity'))) {
      element.setMarkup('xdr:blipFill', this.pictureFill(drawing, drawing.data === before.data ? wrapped : undefined))
    }
    const next = renamed(String(element), drawing.name, before.name)
    // Without an alternative text the attribute is removed, as withAttribute writes no empty
    // value.
    return drawing.altText === before.altText
      ? next
      : next.replace(/<xdr:cNvPr\b[^>]*?(?=\/?>)/, (tag) => withAttribute(tag, 'descr', drawing.altText))
  }

  /**
   * With oneCell the object moves with its first cell but does not grow with the cells below it.
   * The format asks for the client data element even when it is empty.
   */
  private newAnchor(anchor: ObjectAnchor, content: string): string {
    return `<xdr:twoCellAnchor editAs="oneCell">${this.corners(anchor)}${content}<xdr:clientData/></xdr:twoCellAnchor>`
  }

  /**
   * Both corners are worked out with the sizes of now, so the end falls where the object keeps its
   * width and height in pixels. Offsets are rounded because the format takes whole EMU only.
   */
  private corners(anchor: ObjectAnchor): string {
    const emu = (pixels: number) => Math.round(pixels * EMU_PER_PIXEL)
    const corner = (name: string, row: number, column: number, x: number, y: number) =>
      `<xdr:${name}><xdr:col>${column}</xdr:col><xdr:colOff>${emu(x)}</xdr:colOff>` +
      `<xdr:row>${row}</xdr:row><xdr:rowOff>${emu(y)}</xdr:rowOff></xdr:${name}>`
    const { geometry } = this.sources
    const start = geometry.start(anchor)
    const end = geometry.end(anchor)
    return corner('from', start.row, start.column, start.x, start.y) + corner('to', end.row, end.column, end.x, end.y)
  }

  /**
   * Gives the markup of an object without its anchor: what keepSource put by, or else new markup.
   * New charts and pictures also enter the package here, so a second call for the same chart would
   * leave a second part behind.
   */
  private element(object: SheetObject): string {
    const kept = this.members.get(object.id)
    if (kept) return kept
    const id = ++this.highest
    const name = attributeText(object.name)
    if (isChart(object)) {
      const origin = this.sources.origin(object)
      // The copy of a chart of a newer kind starts from the text of its original and does not pass
      // through writeChart.
      if (origin?.text.includes(NEWER_CHART)) return this.newerChart(object, id, origin.text)
      const content = writeChart(
        object,
        this.sources.chartData(object),
        origin && withoutParts(origin.text),
        origin?.record,
        this.sources.pivotSource(object),
      )
      // What writeChart gives may be of a newer kind as well; the namespace in its text tells.
      if (content.includes(NEWER_CHART)) return this.newerChart(object, id, content)
      const part = this.editor.freePath('xl/charts/chart%.xml')
      this.editor.add({
        path: part,
        contentType: 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml',
        content,
      })
      const reference = this.editor.relate(this.part, 'chart', part)
      return (
        `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${id}" name="${name}"/><xdr:cNvGraphicFramePr/>` +
        '</xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic>' +
        `<a:graphicData uri="${CHART}"><c:chart xmlns:c="${CHART}" xmlns:r="${this.editor.relationshipBase}" r:id="${reference}"/>` +
        '</a:graphicData></a:graphic></xdr:graphicFrame>'
      )
    }
    const alt = object.altText ? ` descr="${attributeText(object.altText)}"` : ''
    const named = `<xdr:cNvPr id="${id}" name="${name}"${alt}${object.hidden ? ' hidden="1"' : ''}/>`
    const { style } = object
    // A picture gets an outline only if it has a line colour, since lineXml would otherwise give
    // it the default line.
    if (object.type === 'image') {
      return (
        `<xdr:pic><xdr:nvPicPr>${named}<xdr:cNvPicPr><a:picLocks noChangeAspect="1"/></xdr:cNvPicPr></xdr:nvPicPr>` +
        `${this.pictureFill(object)}<xdr:spPr>${this.transform(object)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>` +
        `${style?.lineColor ? lineXml(style) : ''}${shadowXml(style)}</xdr:spPr></xdr:pic>`
      )
    }
    // The pieces follow SHAPE_ORDER. Lines enclose no area and get no fill.
    const properties = `<xdr:spPr>${this.transform(object)}${geometryXml(object)}${isLineShape(object.shapeType) ? '' : fillXml(style)}${lineXml(style, object.shapeType)}${shadowXml(style)}</xdr:spPr>`
    // A connector element has no room for a text, so a line with words is written as an ordinary
    // shape.
    if (isLineShape(object.shapeType) && !object.text) {
      return `<xdr:cxnSp macro=""><xdr:nvCxnSpPr>${named}<xdr:cNvCxnSpPr/></xdr:nvCxnSpPr>${properties}</xdr:cxnSp>`
    }
    return `<xdr:sp macro="" textlink=""><xdr:nvSpPr>${named}<xdr:cNvSpPr/></xdr:nvSpPr>${properties}${textXml(object)}</xdr:sp>`
  }

  /** A chart of a kind that came later has a part of another kind, for programs that know it. */
  private newerChart({ name, anchor }: ChartRecord, id: number, text: string): string {
    const part = this.editor.freePath('xl/charts/chartEx%.xml')
    addExtendedChart(this.editor, part, text)
    const kind = 'http://schemas.microsoft.com/office/2014/relationships/chartEx'
    const reference = this.editor.relate(this.part, kind, part)
    const named = `name="${attributeText(name)}"`
    // The namespace that a program must know depends on the kind of chart: funnels and maps have
    // others than the rest.
    const version = text.includes('"funnel"') ? '2015/10/21' : text.includes('"regionMap"') ? '2016/5/10' : '2015/9/8'
    // The frame goes to the fallback box; the chart's own graphic frame is placed by the anchor.
    const frame = this.transform({ id: '', type: 'shape', name, anchor })
    return (
      `<mc:AlternateContent${declaredPrefixes('mc')}>` +
      `<mc:Choice xmlns:cx1="http://schemas.microsoft.com/office/drawing/${version}/chartex" Requires="cx1">` +
      `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${id}" ${named}/><xdr:cNvGraphicFramePr/>` +
      '</xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic>' +
      `<a:graphicData uri="${NEWER_CHART}"><cx:chart xmlns:cx="${NEWER_CHART}" xmlns:r="${this.editor.relationshipBase}" r:id="${reference}"/>` +
      '</a:graphicData></a:graphic></xdr:graphicFrame></mc:Choice><mc:Fallback><xdr:sp macro="" textlink="">' +
      `<xdr:nvSpPr><xdr:cNvPr id="0" name=""/><xdr:cNvSpPr/></xdr:nvSpPr><xdr:spPr>${frame}` +
      '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr></xdr:sp></mc:Fallback></mc:AlternateContent>'
    )
  }

  /** Members keep their frames: the group's inner coordinates are those of the sheet. */
  private group(members: readonly DrawingRecord[]): string {
    // Everything is brought to pixels from the sheet's corner first, since members may begin in
    // different cells.
    const frames = members.map(({ anchor }) => this.frameOf(anchor))
    const x = Math.min(...frames.map((frame) => frame.x))
    const y = Math.min(...frames.map((frame) => frame.y))
    // The box is the smallest that holds all members: one from 10 to 40 and one from 30 to 90 give
    // an x of 10 and a width of 80.
    const width = Math.max(...frames.map((frame) => frame.x + frame.width)) - x
    const height = Math.max(...frames.map((frame) => frame.y + frame.height)) - y
    // The new anchor needs a cell and the rest within it, so the box's corner is walked back from
    // pixels.
    const corner = this.sources.geometry.walk(0, 0, x, y)
    const emu = (pixels: number) => Math.round(pixels * EMU_PER_PIXEL)
    // Used for the outer and the inner coordinates alike. As both are equal the scale is 1, and
    // readGroup finds the members with the size they have here.
    const box = (offset: string, extent: string) =>
      `<a:${offset} x="${emu(x)}" y="${emu(y)}"/><a:${extent} cx="${emu(width)}" cy="${emu(height)}"/>`
    // A group has no record of its own, so each writing gives it a new number and a name made from
    // it.
    const id = ++this.highest
    const items = members.map((member) => {
      // Within a group the transform gives the place, not an anchor, so kept markup must have its
      // old one replaced by the current frame.
      const element = this.element(member)
      const transform = this.transform(member)
      return /<a:xfrm\b[\s\S]*?<\/a:xfrm>/.test(element)
        ? element.replace(/<a:xfrm\b[\s\S]*?<\/a:xfrm>/, transform)
        : element.replace(/<xdr:spPr[^>]*>/, (tag) => tag + transform)
    })
    const content =
      `<xdr:grpSp><xdr:nvGrpSpPr><xdr:cNvPr id="${id}" name="Group ${id}"/><xdr:cNvGrpSpPr/></xdr:nvGrpSpPr>` +
      `<xdr:grpSpPr><a:xfrm>${box('off', 'ext')}${box('chOff', 'chExt')}</a:xfrm></xdr:grpSpPr>${items.join('')}</xdr:grpSp>`
    return this.newAnchor(
      { row: corner.row, column: corner.column, offsetX: corner.x, offsetY: corner.y, width, height },
      content,
    )
  }

  /** Pixels from the sheet's upper left corner. */
  private frameOf({ row, column, offsetX = 0, offsetY = 0, width, height }: ObjectAnchor) {
    // Measures from the sheet's corner to where the object begins, so the width and height of that
    // stretch are the object's x and y.
    const corner = this.sources.geometry.frame(
      { row: 0, column: 0, x: 0, y: 0 },
      { row, column, x: offsetX, y: offsetY },
    )
    return { x: corner.width, y: corner.height, width, height }
  }

  /**
   * Place, size, turn and flips of an object in the sheet's coordinates. Angles go back to
   * 60000ths of a degree, so 45 becomes 2700000; without a turn the attribute is left out.
   */
  private transform(object: DrawingRecord): string {
    const frame = this.frameOf(object.anchor)
    const emu = (pixels: number) => Math.round(pixels * EMU_PER_PIXEL)
    const { rotation: degrees, flipH, flipV } = object.style ?? {}
    const rotation = degrees ? ` rot="${Math.round(degrees * 60_000)}"` : ''
    const mirrored = (flipH ? ' flipH="1"' : '') + (flipV ? ' flipV="1"' : '')
    return (
      `<a:xfrm${rotation}${mirrored}><a:off x="${emu(frame.x)}" y="${emu(frame.y)}"/>` +
      `<a:ext cx="${emu(frame.width)}" cy="${emu(frame.height)}"/></a:xfrm>`
    )
  }

  /** `source` is the picture's element when its bytes stay the same: whatever else was done to them stays, too. */
  private pictureFill({ data = '', contentType, style }: DrawingRecord, source?: string): string {
    const alpha =
      style?.opacity !== undefined && style.opacity < 1
        ? `<a:alphaModFix amt="${Math.round(style.opacity * 100_000)}"/>`
        : ''
    const own = source && /<xdr:blipFill\b[^]*<\/xdr:blipFill>/.exec(source)?.[0]
    // The old alpha is taken out before the new one goes in, so repeated writing does not pile
    // them up. A self-closing blip is opened, as it may have to hold the alpha.
    if (own) {
      return own
        .replace(/<a:alphaModFix\b[^>]*?(?:\/>|>[^]*?<\/a:alphaModFix>)/g, '')
        .replace(/<a:blip\b([^>]*?)(\/?)>/, (_, attributes: string, end: string) =>
          end ? `<a:blip${attributes}>${alpha}</a:blip>` : `<a:blip${attributes}>${alpha}`,
        )
    }
    const { left, top, right, bottom } = style?.crop ?? {}
    // Back from shares: a left of 0.25 gives an l of 25000, and sides of 0 are left out.
    const cut = Object.entries({ l: left, t: top, r: right, b: bottom })
      .map(([side, share]) => (share ? ` ${side}="${Math.round(share * 100_000)}"` : ''))
      .join('')
    return (
      `<xdr:blipFill><a:blip xmlns:r="${this.editor.relationshipBase}" r:embed="${this.embed(data, contentType)}">` +
      `${alpha}</a:blip>${cut && `<a:srcRect${cut}/>`}<a:stretch><a:fillRect/></a:stretch></xdr:blipFill>`
    )
  }

  /** Puts a picture into the package, once for each content. */
  private embed(data: string, contentType = ''): string {
    // A data URL may name an asset in place of its bytes, which then come from the sources.
    const asset = /^data:[^;,]*;asset=([^,]*),/.exec(data)?.[1]
    const found = parseDataUrl(data)
    if (!found) throw new KernelFailure('Error', 'A picture’s data is no data URL')
    const { mediaType } = found
    const bytes = asset ? this.sources.asset(asset) : found.bytes
    // Stops the writing, since going on would leave a picture without content in the file.
    if (!bytes) throw new KernelFailure('Error', `KernelAssetUnavailable: the bytes of asset ${asset} are not staged`)
    // The type in the data URL goes before that of the record, and PNG is assumed if both are
    // empty.
    const type = mediaType || contentType || 'image/png'
    const extension = EXTENSIONS[type] ?? 'png'
    // All media of the package are searched, not just those of this drawing. The lengths are
    // compared first, so most other pictures are ruled out without a look at their bytes.
    for (const path of this.editor.paths(/^xl\/media\//i)) {
      const known = this.editor.bytes(path)
      if (known?.length !== bytes.length || !known.every((byte, index) => byte === bytes[index])) continue
      const relation = this.editor.relationshipsOf(this.part, 'image').find(([, part]) => part === path)?.[0]
      // The part may be known to the package but not to this drawing, which then needs a
      // relationship of its own.
      return relation ?? this.editor.relate(this.part, 'image', path)
    }
    const path = this.editor.freePath(`xl/media/image%.${extension}`)
    // The package tells the type of a part by its extension, so the new file's extension has to be
    // declared.
    this.editor.ensureDefaultType(extension, type)
    this.editor.write(path, bytes)
    return this.editor.relate(this.part, 'image', path)
  }
}

/**
 * Several names of one type lead to the same extension, as both are in use for EMF and WMF.
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpeg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'image/x-emf': 'emf',
  'image/emf': 'emf',
  'image/x-wmf': 'wmf',
  'image/wmf': 'wmf',
  'image/tiff': 'tiff',
}

/**
 * The order in which the format wants the children of the shape properties. It is handed to
 * setMarkup along with an element that may not be there yet, so that it lands in its proper place.
 */
const SHAPE_ORDER = [
  'a:xfrm',
  'a:custGeom',
  'a:prstGeom',
  'a:noFill',
  'a:solidFill',
  'a:gradFill',
  'a:blipFill',
  'a:pattFill',
  'a:grpFill',
  'a:ln',
  'a:effectLst',
  'a:effectDag',
  'a:scene3d',
  'a:sp3d',
  'a:extLst',
]

/** An element of a drawing by itself: its children, and the text in which their offsets count. */
function parseFragmentOf(element: string) {
  // An element cut out of the drawing has lost the namespace declarations of its ancestors, so a
  // wrapper gives them again.
  const head = `<part xmlns:xdr="${SHEET_DRAWING}" xmlns:a="${DRAWING}" xmlns:c="${CHART}">`
  const text = `${head}${element}</part>`
  const [node] = parseXmlTree(text).children
  return { text, children: node!.children, start: node!.start, end: node!.end }
}

const contentStartOf = (text: string, start: number) => text.indexOf('>', start) + 1

/**
 * Expects a start tag without its closing bracket, as the patterns of the callers match it. The
 * old attribute is removed in either style of quotes and the new one goes last; an empty or
 * undefined value only removes.
 */
function withAttribute(tag: string, name: string, value: string | undefined): string {
  const rest = tag.replace(new RegExp(`\\s${name}\\s*=\\s*(?:"[^"]*"|'[^']*')`), '').trimEnd()
  return value ? `${rest} ${name}="${attributeText(value)}"` : rest
}

/**
 * Changes the first number-and-name element alone, which is that of the object itself. The closing
 * bracket, with a slash or not, stays outside the match, so the attribute lands before it.
 */
function renamed(text: string, name: string, before: string): string {
  return name === before ? text : text.replace(/<xdr:cNvPr\b[^>]*?(?=\/?>)/, (tag) => withAttribute(tag, 'name', name))
}

function geometryXml({ customGeometry, shapeType }: DrawingRecord): string {
  // A custom geometry goes before the shape type, which then has no effect.
  const custom = customGeometry && drawingmlCustomGeometryXml(customGeometry)
  return custom ?? `<a:prstGeom prst="${attributeText(presetOf(shapeType))}"><a:avLst/></a:prstGeom>`
}

/**
 * Gives exactly one fill element for any style, also for an empty one, which gets the default
 * colour.
 */
function fillXml({ fill = '#E2F0D9', fillEnabled = true, fillGradient, opacity }: DrawingStyle = {}): string {
  if (!fillEnabled) return '<a:noFill/>'
  // The reader sets fill to the first colour of the gradient. If the two differ, a plain colour
  // was set afterwards and the gradient no longer counts.
  if (fillGradient?.stops.length && fillGradient.stops[0]!.color === fill) {
    // The record has one opacity for the whole fill, so each stop gets the same.
    const stops = fillGradient.stops.map(
      ({ position, color }) =>
        `<a:gs pos="${Math.round(position * 100_000)}">${writeDrawingColor(color, opacity)}</a:gs>`,
    )
    // Of a path gradient the record keeps just the type, so it is written as a circle from the
    // middle. Angles are brought into one full turn first: -90 becomes 270 and is written as
    // 16200000.
    const course =
      fillGradient.type === 'path'
        ? '<a:path path="circle"><a:fillToRect l="50000" t="50000" r="50000" b="50000"/></a:path>'
        : `<a:lin ang="${Math.round(((((fillGradient.degree ?? 0) % 360) + 360) % 360) * 60_000)}"/>`
    return `<a:gradFill><a:gsLst>${stops.join('')}</a:gsLst>${course}</a:gradFill>`
  }
  return `<a:solidFill>${writeDrawingColor(fill, opacity)}</a:solidFill>`
}

const DASHES = { dot: 'sysDot', dash: 'dash', dashDot: 'dashDot' } as const
/**
 * The other way round from readStyle, which turns rnd into round and sq into square.
 */
const CAPS: Readonly<Record<string, string>> = { flat: 'flat', round: 'rnd', square: 'sq' }
const JOINS: Readonly<Record<string, string>> = {
  round: '<a:round/>',
  bevel: '<a:bevel/>',
  miter: '<a:miter lim="800000"/>',
}

function lineXml(style: DrawingStyle = {}, shapeType?: string): string {
  const { lineEnabled = true, lineColor = '#4EA72E', lineWidth = 1.5, lineDash, lineOpacity } = style
  const { lineCap = '', lineJoin = '' } = style
  // The type "arrow" is written with the preset of a plain connector, so its head has to come from
  // here unless the style names another one.
  const { startArrow, endArrow = shapeType === 'arrow' ? 'triangle' : undefined } = style
  // A line that is switched off has to be written as such: with no line element the one from the
  // shape's theme style would show.
  if (!lineEnabled) return '<a:ln><a:noFill/></a:ln>'
  const dash = lineDash ? `<a:prstDash val="${DASHES[lineDash]}"/>` : ''
  const head = (end: string, type: string | undefined) => (type ? `<a:${end} type="${attributeText(type)}"/>` : '')
  const heads = head('headEnd', startArrow) + head('tailEnd', endArrow)
  const cap = CAPS[lineCap] ? ` cap="${CAPS[lineCap]}"` : ''
  const color = `<a:solidFill>${writeDrawingColor(lineColor, lineOpacity)}</a:solidFill>`
  // The format fixes the order within a line: colour, dash, join, head, tail. The default width of
  // 1.5 points comes to 19050 EMU.
  return `<a:ln w="${Math.round(lineWidth * EMU_PER_POINT)}"${cap}>${color}${dash}${JOINS[lineJoin] ?? ''}${heads}</a:ln>`
}

function shadowXml({ shadow }: DrawingStyle = {}): string {
  if (!shadow) return ''
  // Offsets of 3 and 4 pixels give a distance of 5.
  const distance = Math.round(Math.hypot(shadow.offsetX, shadow.offsetY) * EMU_PER_PIXEL)
  // The arc tangent runs from -180 to 180, while the file counts from 0 to 360. Offsets of 0 and
  // -5 give -90, which is written as 270 degrees.
  const angle = (Math.atan2(shadow.offsetY, shadow.offsetX) * 180) / Math.PI
  return (
    `<a:effectLst><a:outerShdw blurRad="${Math.round(shadow.blur * EMU_PER_PIXEL)}" dist="${distance}" ` +
    `dir="${Math.round(((angle + 360) % 360) * 60_000)}">${writeDrawingColor(shadow.color)}</a:outerShdw></a:effectLst>`
  )
}

/**
 * The fields that lineXml reads. One that is added there belongs here too, or a change to it alone
 * would not be written.
 */
const LINE_STYLES = [
  'lineColor',
  'lineEnabled',
  'lineWidth',
  'lineDash',
  'lineOpacity',
  'lineCap',
  'lineJoin',
  'startArrow',
  'endArrow',
] as const
/**
 * The same for textXml: patchShape writes the text body anew when one of these differs.
 */
const TEXT_STYLES = ['textColor', 'fontSize', 'fontFamily', 'bold', 'textAlign', 'verticalAlign'] as const
const SIDES = { left: 'l', center: 'ctr', right: 'r' } as const
const ANCHORS = { top: 't', middle: 'ctr', bottom: 'b' } as const

/**
 * Each line of the text becomes a paragraph with a single run, an empty line an empty paragraph,
 * and all runs share one format.
 */
function textXml({ text = '', style = {}, anchor }: DrawingRecord): string {
  const { fontSize = 14, bold = false, textColor = '#242424', fontFamily } = style
  // The defaults are the centre and the middle, the very values that readTextPlace leaves out of a
  // record, so both sides must change together.
  const { textAlign = 'center', verticalAlign = 'middle' } = style
  const format = ` sz="${Math.round(fontSize * 100)}"${bold ? ' b="1"' : ''}`
  const font = fontFamily ? `<a:latin typeface="${escapeXml10Attribute(fontFamily)}"/>` : ''
  const look = `<a:solidFill>${writeDrawingColor(textColor)}</a:solidFill>${font}`
  // The direction is judged for each line by itself, so a text may mix both.
  const side = (line: string) => `<a:pPr algn="${SIDES[textAlign]}"${beginsRightToLeft(line) ? ' rtl="1"' : ''}/>`
  const lines = text
    .split('\n')
    .map((line) =>
      line
        ? `<a:p>${side(line)}<a:r><a:rPr${format}>${look}</a:rPr><a:t>${escapeXml10Text(line)}</a:t></a:r></a:p>`
        : '<a:p/>',
    )
  // Where there is no room for margins they are set to 0; otherwise the attributes are left out
  // and the format's own margins apply.
  const { beside, above } = roomAroundWords(anchor)
  const room = (beside ? '' : ' lIns="0" rIns="0"') + (above ? '' : ' tIns="0" bIns="0"')
  return `<xdr:txBody><a:bodyPr${room} anchor="${ANCHORS[verticalAlign]}"/><a:lstStyle/>${lines.join('')}</xdr:txBody>`
}
