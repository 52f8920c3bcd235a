/*
 * Keeps a page's entry in the list of pages in step with the drawing. Names, background and
 * similar facts go on the entry's own element, while measures, theme and layers go into its
 * `PageSheet`, which the editor and the direct inserts share. A new entry starts with little more
 * than an id, default cells and a relationship, and gets the rest from `write`, which touches only
 * what differs from the state before. Layers are matched by name, and new ones get numbers that
 * neither the section nor the given shapes use.
 */
import { type EditableElement, editableFragment, newEditableElement, officeNamespace, tag } from '@/ooxml'
import { vsdxDeepEqual, type VsdxPage, type VsdxPageTheme } from '@/diagram/model'
import { THEME_CELLS } from '../read/page'
import type { PlainStyle } from './element-writer'
import { cellTag, SheetEditor } from './sheet-editor'

const RELATIONSHIPS = officeNamespace('r')

const layerCell = (row: EditableElement, name: string) => row.child('Cell', 'N', name)?.attributes.V

/** A page's entry in the list of pages, with its sheet. */
export class PageEntryWriter {
  readonly editor: SheetEditor
  private readonly sheet: EditableElement

  constructor(readonly piece: EditableElement) {
    this.sheet = piece.child('PageSheet') ?? piece.insert(newEditableElement('PageSheet'))
    this.editor = new SheetEditor(this.sheet)
  }

  /** `like` is the entry of a page whose scale the new one has. */
  static make(
    page: VsdxPage,
    relationshipId: string,
    plainStyle: PlainStyle | undefined,
    like?: EditableElement,
  ): PageEntryWriter {
    const style = { LineStyle: plainStyle?.look, FillStyle: plainStyle?.look, TextStyle: plainStyle?.look }
    const cells = [
      ['ShdwOffsetX', 0.125],
      ['ShdwOffsetY', -0.125],
      ['PageScale', 1],
      ['DrawingScale', 1],
      ['DrawingSizeType', 3],
      ['DrawingScaleType', 0],
    ] as const
    const known = like?.child('PageSheet')
    // Cells with `Scale` in their name are taken over as whole text from `like`, so whatever else
    // they carry comes along. `DrawingSizeType` and the shadow offsets don't match and keep the
    // defaults, as does a scale cell that `like` lacks.
    const cellOf = ([name, value]: (typeof cells)[number]) =>
      (/Scale/.test(name) && known?.child('Cell', 'N', name)?.toString()) || cellTag(name, value)
    const sheet = tag('PageSheet', style, cells.map(cellOf).join(''))
    const relation = tag('Rel', { 'xmlns:r': RELATIONSHIPS, 'r:id': relationshipId })
    return new PageEntryWriter(editableFragment(tag('Page', { ID: page.id }, sheet + relation)))
  }

  /** `scale` is how many inches of paper stand for an inch of the drawing. */
  write(page: VsdxPage, before: VsdxPage | undefined, scale: number): void {
    const { piece, editor } = this
    // Without `before`, each value that the page has counts as changed, which is how a new entry
    // is filled.
    if (page.name !== before?.name) {
      piece.set('NameU', page.name).set('IsCustomNameU', 1)
      piece.set('Name', page.name).set('IsCustomName', 1)
    }
    if (page.isBackground !== before?.isBackground) piece.set('Background', page.isBackground ? 1 : undefined)
    if (page.backgroundPageId !== before?.backgroundPageId) piece.set('BackPage', page.backgroundPageId)
    // Pixels become inches of paper, then inches of the drawing: 816 px is 8.5 at scale 1, and 17
    // at scale 0.5.
    if (page.width !== before?.width) editor.set('PageWidth', page.width / 96 / scale)
    if (page.height !== before?.height) editor.set('PageHeight', page.height / 96 / scale)
    if (page.description !== before?.description) editor.setUserRow('visAltDescription', page.description)
    // A missing theme counts as an empty one, so a theme that was taken away has its cells removed
    // one by one.
    if (!vsdxDeepEqual(page.theme, before?.theme)) this.writeTheme(page.theme ?? {}, before?.theme ?? {})
  }

  private writeTheme(theme: VsdxPageTheme, before: VsdxPageTheme): void {
    for (const [field, cell] of Object.entries(THEME_CELLS) as [keyof VsdxPageTheme, string][]) {
      const value = theme[field]
      if (value === before[field]) continue
      if (value === undefined) this.editor.remove(cell)
      else {
        // The mark tells other programs that shapes have to take over the new value.
        this.editor.remove(cell)
        this.sheet.insert(tag('Cell', { N: cell, V: value }, '<?NewValue V?>'))
      }
    }
  }

  /** The layers of this page that are called like those of another one, which its shapes name as `members`. */
  layersLike(other: EditableElement | undefined, members: string, named: ReadonlySet<string>): string {
    const others = other?.child('PageSheet')?.child('Section', 'N', 'Layer')?.all('Row') ?? []
    // Numbers without a row on the other page are dropped. Say the other page has 0 "Walls" and 2
    // "Wires", and this one only 1 "Wires": "0;2" becomes "2;1", since "Walls" is copied to the
    // free number 2 and "Wires" is found by name.
    const numbers = members.split(';').flatMap((number) => {
      const row = others.find((one) => one.attributes.IX === number.trim())
      if (!row) return []
      const section = this.editor.ensureSection('Layer')
      // The rows are read again for each number, so that one inserted just before is found too.
      const known = section.all('Row').find((one) => layerCell(one, 'Name') === layerCell(row, 'Name'))
      if (known) return known.attributes.IX ?? '0'
      const index = this.freeLayer(section, named)
      section.insert(row.copy().set('IX', index))
      return index
    })
    return numbers.join(';')
  }

  private freeLayer(section: EditableElement, named: ReadonlySet<string>): string {
    // The -1 makes an empty section start at 0. With rows 0 and 1 and a shape that names 2, the
    // result is 3; otherwise that shape would land in the new layer.
    let index = Math.max(-1, ...section.all('Row').map((row) => Number(row.attributes.IX))) + 1
    while (named.has(String(index))) index++
    return String(index)
  }

  /** The number of the layer whose shapes aren't shown; made when it is first needed. Shapes may name layers that no list has. */
  hiddenLayer(named: ReadonlySet<string>): string {
    const section = this.editor.ensureSection('Layer')
    const rows = section.all('Row')
    // The name alone isn't enough: a layer called Hidden that is visible would show the shapes.
    const known = rows.find((row) => layerCell(row, 'Name') === 'Hidden' && layerCell(row, 'Visible') === '0')
    if (known) return known.attributes.IX ?? '0'
    const index = this.freeLayer(section, named)
    const cells = [
      ['Name', 'Hidden'],
      ['Color', 255],
      ['Status', 0],
      ['Visible', 0],
      ['Print', 0],
      ['Active', 0],
      ['Lock', 0],
      ['Snap', 1],
      ['Glue', 1],
      ['NameUniv', 'Hidden'],
      ['ColorTrans', 0],
    ] as const
    section.insert(tag('Row', { IX: index }, cells.map(([name, one]) => cellTag(name, one)).join('')))
    return index
  }
}
