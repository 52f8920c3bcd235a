/*
 * Checks how text and its formats end up in the saved page. Each test builds a small drawing,
 * applies a change to it, saves, and matches the markup of the page with patterns, so the order of
 * attributes and cells matters as much as their values.
 */
import { expect, test } from 'vitest'
import type { VsdxShape } from '@/diagram/model'
import { readZip } from '@/ooxml'
import { drawingFile, shape, TestDrawing } from '../drawing.fixture'

test('paragraphs that begin with an Arabic letter run from right to left in the file, and the others don’t', () => {
  const content = '<Text>Old\n</Text>'
  const drawing = new TestDrawing(drawingFile({ shapes: [shape({ id: 1, cells: 'Width=1 Height=1', content })] }))
  // Each call changes the same drawing, so the second text replaces what the first one left.
  const written = (text: string) => {
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text } })
    expect((drawing.reopened().page.elements[0] as VsdxShape).text).toBe(text)
    const page = new TextDecoder().decode(readZip(drawing.kernel.save()).get('visio/pages/page1.xml')!.bytes())
    // Finds the paragraph row that has Flags and nothing else, and puts a fixed mark in place of
    // its number. Without such a row nothing is replaced.
    const turned = /<Row IX="(\d+)"><Cell N="Flags" V="1"\/><\/Row>/.exec(page)?.[1]
    return page.match(/<Text>[^]*<\/Text>/)![0].replaceAll(`<pp IX="${turned}"/>`, '<rtl/>')
  }
  expect(written('نعم!\nYes')).toMatch(/<rtl\/>نعم!\n<pp IX="1"\/>Yes/)
  expect(written('Yes')).not.toContain('<rtl/>')
})

// Other programs hand out the letters of a text to its rows of formats one after the other.
test.each([
  ['a whole text', ['*Hello*'], '<cp IX="0"/><pp IX="0"/>Hello'],
  ['a word amid others', ['One ', '*two*', ' three'], '<cp IX="0"/><pp IX="0"/>One <cp IX="1"/>two<cp IX="2"/> three'],
])(
  '%s that becomes bold has the rows of its formats in their order, with what nobody knows',
  (_name, parts, written) => {
    // Letterspace is a cell the model doesn't know, so it survives only if new rows take it over
    // from the old one.
    const look = '<Section N="Character"><Row IX="0"><Cell N="Letterspace" V="0.1"/></Row></Section>'
    const content = `${look}<Text>${parts.join('').replaceAll('*', '')}\n</Text>`
    const drawing = new TestDrawing(drawingFile({ shapes: [shape({ id: 1, cells: 'Width=1 Height=1', content })] }))
    // Asterisks mark the bold parts: '*two*' becomes the run 'two' with bold true, its neighbours
    // get false.
    const textRuns = parts.map((part) => ({ text: part.replaceAll('*', ''), format: { bold: part.startsWith('*') } }))
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { textRuns } })
    const page = new TextDecoder().decode(readZip(drawing.kernel.save()).get('visio/pages/page1.xml')!.bytes())
    expect(page).toContain(`<Text>${written}\n</Text>`)
    // ' three' looks like 'One ' but has row 2 instead of going back to row 0, so three parts need
    // three rows with the styles 0, 1, 0.
    const rows = page.match(/<Section N="Character">.*?<\/Section>/)![0].match(/<Row .*?<\/Row>/g)!
    expect(rows.every((row) => row.includes('N="Letterspace" V="0.1"'))).toBe(true)
    const styles = rows.map((row) => /N="Style" V="(\d)"/.exec(row)?.[1])
    // Some programs go on with the style of the row before where one has none.
    expect(styles).toEqual(parts.map((part) => (part.startsWith('*') ? '1' : '0')))
  },
)

test('members without a text of their own say nothing of the look that the text of their new group has', () => {
  const look = '<Section N="Character"><Row IX="0"><Cell N="Size" V="0.5"/></Row></Section>'
  // Without the second argument a member has a Character section but no Text element.
  const member = (id: number, text = '') => shape({ id, cells: 'Width=1 Height=1', content: look + text })
  const content = `${look}<Text>Server\n</Text><Shapes>${member(2)}${member(3, '<Text>Port\n</Text>')}</Shapes>`
  const drawing = new TestDrawing(
    drawingFile({ shapes: [shape({ id: 1, attributes: { Type: 'Group' }, cells: 'Width=1 Height=1', content })] }),
  )
  const { children, ...group } = drawing.page.elements[0] as VsdxShape
  const members = children!.map((child, index) => ({ ...child, id: `copy${index}`, sourceShapeId: -10 - index }))
  const element = { ...group, id: 'copy', sourceShapeId: -9, children: members }
  // The copy goes into an empty drawing, where its markup has to come from the element alone.
  const other = new TestDrawing(drawingFile({ shapes: [] }))
  other.apply({ type: 'element.add', pageId: 0, element })
  const page = new TextDecoder().decode(readZip(other.kernel.save()).get('visio/pages/page1.xml')!.bytes())
  // One section belongs to the group and one to the member with 'Port'; the member without text
  // adds none.
  expect(page.match(/<Section N="Character">/g)).toHaveLength(2)
})
