/*
 * Carries the form controls of one sheet over to its copy under new shape numbers. The same map of
 * old to new numbers is applied to the anchors in the drawing, the controls in the sheet's text
 * and the shapes in the drawing for older programs, which have to agree. Whatever can rule out the
 * copy is checked before the first write, so giving up returns the text with the package
 * untouched. The drawings are written through the editor, while the sheet's text is left to the
 * caller.
 */
import { declaredPrefixes, type PackageEditor, repairMissingNamespaceDeclarations } from '@/ooxml'
import { boxesText, sideText } from '../package/damaged-part'
import { descendantsOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { withLinks } from './control-links'

/** Each drawing for older programs numbers its shapes in a range of its own. */
const RANGE = 1024

/** Line breaks are written there as on web pages, which a new part mustn't do. */
const shapeOf = (drawing: string, number: string) =>
  new RegExp(`<v:shape\\b[^>]*\\sid=["']?_x0000_s${number}["'\\s>][\\s\\S]*?</v:shape>`)
    .exec(drawing)?.[0]
    .replaceAll(/<br>/gi, '<br/>')

const holds = (node: XmlNode, name: string) => node.name === name || !descendantsOf(node, name).next().done

/**
 * Looks through every .vml part of the package, not just those of the two sheets. A highest shape
 * of 3075 lies in range 3, so 4 is free; without any shapes the answer is 1.
 */
function firstFreeRange(editor: PackageEditor): number {
  let highest = 0
  for (const path of editor.paths(/\.vml$/i)) {
    for (const [, number] of (boxesText(editor, path) ?? '').matchAll(/_x0000_s(\d+)/g)) {
      highest = Math.max(highest, Math.floor(Number(number) / RANGE))
    }
  }
  return highest + 1
}

/**
 * The form controls of a sheet for its copy, of which so far only the shapes stand there that hide behind them. `follow`
 * tells which cells a link means there. Gives the text of the copy.
 */
export function copyControls(
  editor: PackageEditor,
  from: string,
  to: string,
  text: string,
  follow: (link: string) => string,
): string {
  const source = editor.text(from) ?? ''
  const root = parseXmlTree(source)
  // The whole top-level child is taken, so a wrapper around `controls` is copied along with it.
  const holder = root.children.find((node) => holds(node, 'controls'))
  const boxesPart = editor.relatedPart(from, 'vmlDrawing')
  const drawingPart = editor.relatedPart(from, 'drawing')
  const ownDrawing = editor.relatedPart(to, 'drawing')
  const related = new Map(editor.relationships(from).map((one) => [one.id, one]))
  if (!holder || !boxesPart || !drawingPart || !ownDrawing) return text
  // Programs that stand in a sheet have more parts than can be told here.
  if ([...related.values()].some(({ kind }) => kind === 'control')) return text
  const boxes = boxesText(editor, boxesPart) ?? ''
  const numbers = [...descendantsOf(holder, 'control')].map(({ attributes }) => attributes.shapeId ?? '')
  const shapes = numbers.map((number) => shapeOf(boxes, number))
  // One control without its shape stops the copy of them all.
  if (numbers.length === 0 || shapes.includes(undefined)) return text

  const range = firstFreeRange(editor)
  // In range 4 the first control becomes 4097 and the second 4098.
  const numberOf = new Map(numbers.map((number, index) => [number, String(range * RANGE + 1 + index)]))
  const renumbered = (markup: string) =>
    markup
      .replace(/(_x0000_s)(\d+)/g, (_, start: string, number: string) => start + (numberOf.get(number) ?? number))
      .replace(/(\sshapeId=")(\d+)/g, (_, start: string, number: string) => start + (numberOf.get(number) ?? number))
  // Has to come before any part is added: it may still refuse, and nothing must be left behind
  // then.
  if (!copyStandIns(editor, drawingPart, ownDrawing, numberOf, renumbered)) return text
  const controls = renumbered(source.slice(holder.start, holder.end)).replace(
    /(\sr:id=")([^"]*)/g,
    (whole, start: string, id: string) => {
      const { kind = '', partPath } = related.get(id) ?? {}
      if (partPath === undefined) return whole
      // Other parts, such as pictures, are shared with the first sheet. The properties of a
      // control need a part of their own, because their links may name other cells in the copy.
      if (kind !== 'ctrlProp') return start + editor.relate(to, kind, partPath)
      const path = editor.freePath('xl/ctrlProps/ctrlProp%.xml')
      const content = withLinks(sideText(editor, partPath) ?? '', 'ctrlProp', follow)
      editor.add({ path, contentType: editor.contentType(partPath), content })
      return start + editor.relate(to, kind, path)
    },
  )
  const types = boxes.match(/<v:shapetype\b[\s\S]*?<\/v:shapetype>/g) ?? []
  const own = editor.relatedPart(to, 'vmlDrawing')
  const present =
    (own && boxesText(editor, own)) ??
    `<xml${declaredPrefixes('v o')} xmlns:x="urn:schemas-microsoft-com:office:excel"></xml>`
  // Shape types whose id is already there are left out, so that none is declared twice; one
  // without an id is compared by its whole markup.
  const added = [
    ...types.filter((type) => !present.includes(/\sid="[^"]*"/.exec(type)?.[0] ?? type)),
    ...shapes.map((shape) => withLinks(renumbered(shape!), 'vmlDrawing', follow)),
  ].join('')
  // Adding before the last closing tag, that of the root, keeps the shapes that are already there.
  const end = present.lastIndexOf('</')
  const drawn = present.slice(0, end) + added + present.slice(end)
  let named = text
  if (own) editor.write(own, drawn)
  else {
    const path = editor.freePath('xl/drawings/vmlDrawing%.vml')
    editor.ensureDefaultType('vml', 'application/vnd.openxmlformats-officedocument.vmlDrawing')
    editor.write(path, drawn)
    const id = editor.relate(to, 'vmlDrawing', path)
    named = text.replace(/<drawing\b[^>]*\/>/, `$&<legacyDrawing xmlns:r="${editor.relationshipBase}" r:id="${id}"/>`)
  }
  // The search starts behind the cells, so that an `extLst` within them isn't taken for the
  // sheet's own. The controls have to stand before the elements listed, or at the end if there are
  // none.
  const cells = named.lastIndexOf('sheetData')
  const place = cells + named.slice(cells).search(/<(?:webPublishItems|tableParts|extLst)\b|<\/worksheet>/)
  // Prefixes that were declared further out in the first sheet are lost when the piece is cut out.
  // Only the missing ones are added, since an attribute given twice makes the XML malformed.
  const lacks = ['mc', 'x14', 'xdr'].filter((one) => !new RegExp(`^<[^>]*\\sxmlns:${one}=`).test(controls))
  const whole = controls.replace(/^<[^\s>/]+/, `$&${declaredPrefixes(lacks.join(' '))}`)
  return repairMissingNamespaceDeclarations(named.slice(0, place) + whole + named.slice(place))
}

/** The anchors of the controls in the drawing, in the places of the plain shapes that the copy has. */
function copyStandIns(
  editor: PackageEditor,
  from: string,
  to: string,
  numberOf: ReadonlyMap<string, string>,
  renumbered: (markup: string) => string,
): boolean {
  const [source, text] = [from, to].map((path) => sideText(editor, path) ?? '') as [string, string]
  const nameOf = (anchor: XmlNode) => descendantsOf(anchor, 'xdr:cNvPr').next().value?.attributes ?? {}
  const controls = parseXmlTree(source).children.filter((anchor) => numberOf.has(nameOf(anchor).id ?? ''))
  const standIns = parseXmlTree(text).children.filter((anchor) => nameOf(anchor).hidden === '1')
  if (controls.length !== numberOf.size || controls.length !== standIns.length) return false
  let next = ''
  let at = 0
  for (const [index, standIn] of standIns.entries()) {
    const control = controls[index]!
    const { id = '' } = nameOf(control)
    // This id has neither of the forms that `renumbered` handles, so it is replaced separately.
    // The quote behind it keeps 102 from matching 1025.
    const number = new RegExp(`(<xdr:cNvPr\\b[^>]*?\\sid=")${id}(?=")`)
    const markup = renumbered(source.slice(control.start, control.end)).replace(
      number,
      (_, start: string) => `${start}${numberOf.get(id)}`,
    )
    next += text.slice(at, standIn.start) + markup
    at = standIn.end
  }
  editor.write(to, repairMissingNamespaceDeclarations(next + text.slice(at)))
  return true
}
