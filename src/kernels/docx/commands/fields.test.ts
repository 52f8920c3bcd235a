/*
 * Drives the Word kernel through its public commands and checks the text, fields, bookmarks and
 * content controls that result. A typical test opens a small document, runs one command or an
 * array of them, and compares the plain text of the paragraphs, in which field results appear as
 * ordinary words. The helpers read ids from the current document, so a position has to be worked
 * out after the commands that change the paragraph order. Several tests save and open the result
 * in a second kernel, to show that what the commands rely on is also there after a trip through
 * the file.
 */
import { describe, expect, test } from 'vitest'
import {
  collectBookmarkTargets,
  collectReferenceTargets,
  type DocxCommand,
  type FieldNode,
  type ParagraphBlock,
  type PictureNode,
  walkInlineNodes,
} from '@/word/model'
import { body, ids, openDocument, range, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * The index is looked up at the moment of the call. In an array of commands the positions are
 * therefore worked out before the first command runs, and refer to the paragraphs as they stood
 * then.
 */
const at = (kernel: WordKernel, paragraph: number, offset = 0) => ({ blockId: ids(kernel)[paragraph]!, offset })

/**
 * Gathers the fields in the order of the walk, reading the document anew on each call. A list kept
 * from before a command would still show the old nodes.
 */
function fields(kernel: WordKernel): FieldNode[] {
  const found: FieldNode[] = []
  walkInlineNodes(kernel.document.blocks, (node) => void (node.type === 'field' && found.push(node)))
  return found
}

describe('links and bookmarks', () => {
  test('a link goes round text, takes the place of another and leaves without a trace', () => {
    const kernel = openDocument(body('One two three'))
    const before = kernel.document.blocks
    run(kernel, { type: 'link.add', range: range(kernel, 0, 4, 0, 7), url: 'https://example.com' })
    // The new link covers 0 to 7, "One two", and so swallows the first one at 4 to 7. A url that
    // begins with "#" becomes an anchor inside the document.
    run(kernel, { type: 'link.add', range: range(kernel, 0, 0, 0, 7), url: '#Part' })
    const [link] = (kernel.document.blocks[0] as ParagraphBlock).children
    expect(link).toMatchObject({ type: 'hyperlink', anchor: 'Part' })
    // An array given to toMatchObject must have the same length, so this also proves that two
    // added links made one character style and not two.
    expect(kernel.document.styles.filter(({ id }) => id === 'Hyperlink')).toMatchObject([{ type: 'character' }])
    run(kernel, { type: 'link.edit', linkId: link!.id, url: 'mailto:a@b.c', tooltip: 'Write' })
    run(kernel, { type: 'link.remove', linkId: link!.id })
    expect(texts(kernel)).toEqual(['One two three'])
    expect(JSON.stringify(kernel.document.blocks)).not.toContain('hyperlink')
    expect(before).toHaveLength(1)
  })

  test('renaming a bookmark takes its references along', () => {
    const kernel = openDocument(body('One two', 'three'))
    run(kernel, [
      { type: 'bookmark.add', range: range(kernel, 0, 4, 0, 7), name: 'Old' },
      { type: 'reference.insert', at: at(kernel, 1, 5), targetType: 'bookmark', targetId: 'Old', insertAs: 'text' },
      { type: 'bookmark.rename', name: 'Old', newName: 'New' },
    ])
    // The single empty object in dependencies asks for exactly one dependent reference without
    // saying anything about its content.
    expect(collectBookmarkTargets(kernel.document)).toMatchObject([{ name: 'New', dependencies: [{}] }])
    expect(texts(kernel)).toEqual(['One two', 'threetwo'])
    // Names of bookmarks are compared without regard to case: "NEW" collides with "New".
    expect(() => run(kernel, { type: 'bookmark.add', range: range(kernel, 0, 0, 0, 1), name: 'NEW' })).toThrow('exists')
    // Deleting the bookmark leaves the reference in place. The update that follows is what marks
    // it as missing.
    run(kernel, [{ type: 'bookmark.delete', name: 'New' }, { type: 'field.updateAll' }])
    expect(fields(kernel)).toMatchObject([{ missing: true }])
  })
})

describe('fields', () => {
  // Builds a caption command for the paragraph at an index. The id is read when this is called, so
  // two captions in one array both count paragraphs as they were before either was inserted.
  const caption = (kernel: WordKernel, paragraph: number, text: string): DocxCommand => ({
    type: 'caption.insert',
    target: ids(kernel)[paragraph]!,
    label: 'Figure',
    text,
    textSeparator: 'colon',
  })

  test('captions count in reading order, and references follow', () => {
    const kernel = openDocument(body('One', 'two'))
    run(kernel, caption(kernel, 1, 'Second'))
    // The caption stands behind "two", which makes it the third paragraph. Its paragraph id is
    // what a caption reference takes as target.
    const targetId = ids(kernel)[2]!
    const reference = { targetType: 'caption', targetId, insertAs: 'labelAndNumber' } as const
    run(kernel, { type: 'reference.insert', at: at(kernel, 0, 3), ...reference })
    // The earlier caption takes number 1 and pushes "Second" to 2. The reference was written as
    // "Figure 1" and has to change without a command of its own.
    run(kernel, caption(kernel, 0, 'First'))
    expect(texts(kernel)).toEqual(['OneFigure 2', 'Figure 1: First', 'two', 'Figure 2: Second'])
    run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[1]!] })
    expect(texts(kernel)).toEqual(['OneFigure 1', 'two', 'Figure 1: Second'])
    const fieldId = fields(kernel).find(({ fieldType }) => fieldType === 'REF')!.id
    // A page number is known to layout alone, and none runs here, so the reference shows the
    // provisional 1 behind "One".
    run(kernel, { type: 'reference.edit', fieldId, insertAs: 'pageNumber' })
    expect(texts(kernel)[0]).toBe('One1')
  })

  test('a reference to an endnote says the mark that it has', () => {
    const kernel = openDocument(body('One', 'See '))
    run(kernel, { type: 'endnote.add', at: at(kernel, 0, 3), text: 'Note' })
    const targetId = kernel.document.endnotes[0]!.id
    const reference = { targetType: 'endnote', targetId, insertAs: 'noteNumber' } as const
    run(kernel, { type: 'reference.insert', at: at(kernel, 1, 4), ...reference })
    expect(texts(kernel)[1]).toBe('See i')
  })

  // The heading numbering starts at 4 and is written "Part 4.", yet the captions take just the 4
  // from it. With the separator "." the first caption becomes "Figure 4.1", and the reference in
  // "One" changes to match. "Table 1" keeps its plain number, because the form is shared only
  // among captions with the same label.
  test('the other captions follow one that begins with its chapter, with the text that names them', () => {
    const heading = '<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Head</w:t></w:r></w:p>'
    const level =
      '<w:lvl w:ilvl="0"><w:start w:val="4"/><w:numFmt w:val="decimal"/><w:pStyle w:val="Heading1"/><w:lvlText w:val="Part %1."/></w:lvl>'
    const kernel = openDocument({
      body: heading + body('One', 'two', 'Table'),
      styles:
        '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>',
      numbering: `<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
    })
    run(kernel, [caption(kernel, 1, 'First'), { ...caption(kernel, 3, 'Plan'), label: 'Table' } as DocxCommand])
    const targetId = ids(kernel)[2]!
    const reference = { targetType: 'caption', targetId, insertAs: 'labelAndNumber' } as const
    run(kernel, { type: 'reference.insert', at: at(kernel, 1, 3), ...reference })
    // The copy is taken before any caption has a chapter. The loop then gives both kernels the
    // same command, so captions read from a file must be recognised and rewritten just like those
    // made in memory.
    const again = new WordKernel()
    again.open(kernel.save())
    for (const one of [kernel, again]) {
      run(one, { ...caption(one, 3, 'Second'), chapterLevel: 1, separator: '.' } as DocxCommand)
      const all = ['Head', 'OneFigure 4.1', 'Figure 4.1: First', 'two', 'Figure 4.2: Second', 'Table', 'Table 1: Plan']
      expect(texts(one)).toEqual(all)
    }
    // Adds one more figure caption behind "two" and returns the numbers of all of them. The
    // pattern is tied to the start of the text, so the reference in "OneFigure 4.1" is not
    // counted.
    const numbersAfter = (changes: object) => {
      run(kernel, { ...caption(kernel, 3, 'Third'), ...changes } as DocxCommand)
      return texts(kernel).flatMap((text) => /^Figure (\S+):/.exec(text)?.[1] ?? [])
    }
    expect(numbersAfter({ chapterLevel: 1, separator: '-' })).toEqual(['4-1', '4-2', '4-3'])
    // Naming a format without a chapter level takes the chapter away again: the three captions
    // "4-1" to "4-3" and the new one end up as 1 to 4.
    expect(numbersAfter({ numberFormat: 'arabic' })).toEqual(['1', '2', '3', '4'])
  })

  // In the first row the label's own script decides, although the paragraph beside it is plain. In
  // the second the label is Latin and the caption takes the direction of the bidi paragraph. In
  // the last nothing asks for it, and the property stays undefined instead of becoming false.
  test.each([
    ['its words', 'الجدول', 'One', true],
    ['the picture or table beside it', 'Figure', '<w:p><w:pPr><w:bidi/></w:pPr></w:p>', true],
    ['other text', 'Figure', 'One', undefined],
  ])('a caption runs like %s', (_, label, beside, rightToLeft) => {
    const kernel = openDocument(body(beside))
    run(kernel, { type: 'caption.insert', target: ids(kernel)[0]!, label })
    expect((kernel.document.blocks[1] as ParagraphBlock).format.rightToLeft).toBe(rightToLeft)
  })

  test('a reference looks like the words that it stands among', () => {
    const kernel = openDocument({
      body: '<w:p><w:r><w:rPr><w:b/></w:rPr><w:t>See:</w:t></w:r></w:p><w:p><w:r><w:t>Place</w:t></w:r></w:p>',
    })
    // The heading "Place" is not bold, while the text before the insertion point is. The result
    // must take its format from where it stands and not from its target.
    const target = { targetType: 'heading', targetId: ids(kernel)[1]!, insertAs: 'text' } as const
    run(kernel, { type: 'reference.insert', at: at(kernel, 0, 4), ...target })
    expect(texts(kernel)[0]).toBe('See:Place')
    expect(fields(kernel)[0]!.children).toMatchObject([{ format: { bold: true } }])
  })

  test('references name a heading that somebody types over, and what is added to it', () => {
    const kernel = openDocument(body('Alpha', 'see '))
    const target = { targetType: 'heading', targetId: ids(kernel)[0]!, insertAs: 'text' } as const
    run(kernel, { type: 'reference.insert', at: at(kernel, 1, 4), ...target })
    // The heading becomes "Alpha!", then empty, then "W". The reference can only follow if the
    // bookmark round the heading survives being emptied and takes in what is typed at its edges.
    run(kernel, [
      { type: 'text.insert', at: at(kernel, 0, 5), text: '!' },
      { type: 'text.delete', range: range(kernel, 0, 0, 0, 6) },
      { type: 'text.insert', at: at(kernel, 0, 0), text: 'W' },
    ])
    // Letters come one per command, as they do from a keyboard: "i" at 1, "n" at 2, "d" at 3. Each
    // is inserted at the end of the text, where a bookmark could easily stop short.
    for (const [index, text] of [...'ind'].entries()) {
      run(kernel, { type: 'text.insert', at: at(kernel, 0, index + 1), text })
    }
    run(kernel, { type: 'field.updateAll' })
    expect(texts(kernel)).toEqual(['Wind', 'see Wind'])
  })

  test('captions that change places by cut and paste change numbers, with the text that names them', () => {
    const kernel = openDocument(body('One', 'two', ''))
    run(kernel, [caption(kernel, 1, 'Second'), caption(kernel, 0, 'First')])
    // Both references go in at offset 3, so the second one lands in front of the first. That is
    // why "Figure 2" is read before "Figure 1" below.
    for (const index of [1, 3]) {
      const reference = { targetType: 'caption', targetId: ids(kernel)[index]!, insertAs: 'labelAndNumber' } as const
      run(kernel, { type: 'reference.insert', at: at(kernel, 0, 3), ...reference })
    }
    expect(texts(kernel)[0]).toBe('OneFigure 2Figure 1')
    // The block object is kept whole, with the bookmarks inside it. The reference to it shows its
    // old "Figure 1" while the caption is gone, and finds it again once the block is pasted:
    // "First" is then Figure 2.
    const cut = kernel.document.blocks[1]!
    run(kernel, { type: 'paragraph.delete', blockIds: [cut.id] })
    expect(texts(kernel)).toEqual(['OneFigure 1Figure 1', 'two', 'Figure 1: Second', ''])
    run(kernel, { type: 'fragment.insert', at: at(kernel, 3, 0), fragment: { version: 1, blocks: [cut] } })
    expect(texts(kernel)).toEqual(['OneFigure 1Figure 2', 'two', 'Figure 1: Second', 'Figure 2: First'])
    run(kernel, { type: 'document.blocks.move', blockIds: [ids(kernel)[3]!], afterBlockId: ids(kernel)[0]! })
    expect(texts(kernel)).toEqual(['OneFigure 2Figure 1', 'Figure 1: First', 'two', 'Figure 2: Second'])
  })

  // While the drawing is inline its caption is a paragraph of its own, and there are four
  // paragraphs. Once text wraps round the drawing, the caption moves into a box in the same
  // paragraph and three remain. Going back to inline must restore the texts exactly.
  test.each(['below', 'above'] as const)('a caption %s an object follows it out of the text and back', (position) => {
    const kernel = openDocument(body('One', '', 'three'))
    const drawing = {
      wrap: 'inline',
      widthPx: 200,
      heightPx: 100,
      elements: [{ kind: 'shape', width: 200, height: 100 }],
    }
    run(kernel, { type: 'drawing.insert', id: 'd', at: at(kernel, 1, 0), drawing } as unknown as DocxCommand)
    run(kernel, { ...caption(kernel, 1, 'A garden'), target: 'd', position } as DocxCommand)
    const before = texts(kernel)
    expect(before).toContain('Figure 1: A garden')
    const format = { wrap: 'square', verticalPosition: { relativeTo: 'paragraph', offsetPx: 0 } } as const
    run(kernel, { type: 'drawing.format', drawingId: 'd', format } as DocxCommand)
    const box = (kernel.document.blocks[1] as ParagraphBlock).children.at(-1)
    expect(texts(kernel)).toHaveLength(3)
    // The drawing sits at offset 0 and is 100 high, so a caption below starts at 0 + 100. One
    // above has to start before the drawing, which gives a negative offset.
    expect(box).toMatchObject({ wrap: 'square', verticalPosition: { offsetPx: position === 'below' ? 100 : -22 } })
    run(kernel, { type: 'drawing.format', drawingId: 'd', format: { wrap: 'inline' } } as DocxCommand)
    expect(texts(kernel)).toEqual(before)
  })

  test('a caption goes along with another picture in the place of its own, and when it was put back by hand', () => {
    const kernel = openDocument(body('One'))
    kernel.registerMedia('low', { bytes: new Uint8Array(1), mimeType: 'image/png', size: { width: 200, height: 50 } })
    const place = (offsetPx: number) => ({ verticalPosition: { relativeTo: 'page', offsetPx } })
    // The format stretches the picture to 100 by 80, although the medium has 200 by 50. Replacing
    // it keeps the width of 100 and takes the proportions of the medium, so the height becomes 25
    // and the caption moves to 10 + 25 = 35.
    const format = { wrap: 'square', widthPx: 100, heightPx: 80, ...place(10) }
    run(kernel, { type: 'picture.insert', at: at(kernel, 0, 0), assetId: 'low', format } as DocxCommand)
    // Reads the picture and the box of its caption from the current document. It is a function
    // because each command replaces the nodes.
    const objects = () => (kernel.document.blocks[0] as ParagraphBlock).children.slice(0, 2) as PictureNode[]
    const [{ id: pictureId }] = objects() as [PictureNode]
    run(kernel, { ...caption(kernel, 0, 'A wall'), target: pictureId } as DocxCommand)
    run(kernel, { type: 'picture.replace', pictureId, assetId: 'low' })
    expect(objects()[1]).toMatchObject(place(35))
    // Puts the caption 3 px lower than its computed place. Moving the picture afterwards sets the
    // box right below it again, at 200 + 25 = 225, so the gap made by hand is not carried along.
    run(kernel, { type: 'drawing.format', drawingId: objects()[1]!.id, format: place(38) } as DocxCommand)
    run(kernel, { type: 'picture.format', pictureId, format: place(200) } as DocxCommand)
    expect(objects()[1]).toMatchObject(place(225))
  })

  test('an object that text runs round has its caption right below it, found by numbers, references and lists', () => {
    const before = openDocument(body('One', 'two', 'three'))
    const place = { relativeTo: 'paragraph', offsetPx: 10 }
    const drawing = {
      wrap: 'square',
      horizontalPosition: { relativeTo: 'column', align: 'right' },
      verticalPosition: place,
      elements: [{ kind: 'shape', x: 0, y: 0, width: 200, height: 100 }],
    }
    run(before, { type: 'drawing.insert', id: 'd', at: at(before, 1, 0), drawing } as unknown as DocxCommand)
    run(before, [caption(before, 2, 'Last'), { ...caption(before, 1, 'A garden'), target: 'd' } as DocxCommand])
    // From here on the document is one read back from the file, so the link between the drawing
    // and the box of its caption has to be recognised from what was saved.
    const kernel = new WordKernel()
    kernel.open(before.save())
    const [, host] = kernel.document.blocks as ParagraphBlock[]
    const box = host!.children.findLast((node) => node.type === 'inlineDrawing')
    // The box takes the drawing's width and starts at 10 + 100 = 110. The right alignment to the
    // column is expected as one to the margin.
    expect(box).toMatchObject({ wrap: 'square', widthPx: 200, verticalPosition: { ...place, offsetPx: 110 } })
    expect(box).toMatchObject({ horizontalPosition: { relativeTo: 'margin', align: 'right' } })

    const drawingId = host!.children.find((node) => node.type === 'inlineDrawing')!.id
    const horizontalPosition = { relativeTo: 'column', offsetPx: 30 }
    // Position and height change in one command, and the box follows both: the new horizontal
    // position as it is, and 10 + 150 = 160 vertically.
    run(kernel, { type: 'drawing.format', drawingId, format: { horizontalPosition, heightPx: 150 } })
    const moved = (kernel.document.blocks[1] as ParagraphBlock).children.findLast(
      ({ type }) => type === 'inlineDrawing',
    )
    expect(moved).toMatchObject({ horizontalPosition, verticalPosition: { ...place, offsetPx: 160 } })

    const targets = collectReferenceTargets(kernel.document).filter(({ type }) => type === 'caption')
    // The boxed caption is listed and numbered by the place of its host paragraph, before "Last",
    // although it was inserted second.
    expect(targets.map(({ label }) => label)).toEqual(['Figure 1: A garden', 'Figure 2: Last'])
    const { targetId } = targets[0]!
    // The three commands build on each other. The new first caption turns "A garden" into Figure
    // 2, and the list inserted last must already show the new numbers. The reference asks for the
    // caption text alone, so it reads "A garden" whatever the number is.
    run(kernel, [
      { type: 'reference.insert', at: at(kernel, 0, 3), targetType: 'caption', targetId, insertAs: 'captionText' },
      caption(kernel, 0, 'First'),
      { type: 'toc.insert', captionLabel: 'Figure' },
    ])
    expect(texts(kernel).slice(0, 4)).toEqual([
      'Figure 1: First\t1',
      'Figure 2: A garden\t1',
      'Figure 3: Last\t1',
      'OneA garden',
    ])
    // Bookmarks inside the box are reported under the id of the paragraph that holds the box.
    const bookmarks = collectBookmarkTargets(kernel.document).filter(({ blockId }) => blockId === host!.id)
    expect(bookmarks.map(({ label }) => label)).toContain('Figure 2: A garden')
  })

  // Each row gives the kind of field, its options, the code that must be written and the text
  // shown right after insertion. An index entry shows nothing, hence the empty text.
  test.each<[string, Readonly<Record<string, unknown>>, string, string]>([
    ['sequence', { identifier: 'Table', numberFormat: 'upperRoman' }, 'SEQ Table \\* ROMAN', 'I'],
    ['indexEntry', { indexMain: 'Tree', indexSub: 'Oak', indexBoldPageNumber: true }, 'XE "Tree:Oak" \\b', ''],
    ['styleReference', { styleName: 'Heading 1' }, 'STYLEREF "Heading 1"', 'Top'],
    ['date', {}, 'DATE \\@ "yyyy-MM-dd"', '2026-01-02'],
  ])('writes %s', (field, options, instruction, text) => {
    const kernel = openDocument(body('Top', 'x'))
    // The argument is evaluated first, so a missing heading style is created before the paragraph
    // is given it. The style reference needs such a paragraph to find "Top".
    run(kernel, { type: 'paragraph.format', blockIds: [ids(kernel)[0]!], format: { styleId: headingOf(kernel) } })
    run(kernel, { type: 'field.insert', at: at(kernel, 1, 1), field, ...options })
    expect(fields(kernel)).toMatchObject([{ instruction }])
    expect(texts(kernel)[1]).toBe(`x${text}`)
  })

  // Returns the id of the heading style the document already has, found by name without regard to
  // case, and defines one only where there is none.
  const headingOf = (kernel: WordKernel): string => {
    const known = kernel.document.styles.find(({ name }) => /^heading 1$/i.test(name ?? ''))
    if (known) return known.id
    run(kernel, {
      type: 'style.set',
      style: { id: 'Heading1', name: 'Heading 1', paragraphFormat: {}, textFormat: {} },
    })
    return 'Heading1'
  }
})

describe('controls', () => {
  test('hold text or blocks, are filled, and refuse what their lock forbids', () => {
    const kernel = openDocument(body('Name here', 'two', 'three'))
    // The first control goes round "here" inside a paragraph, the second round two whole
    // paragraphs. Its ids are read before either is inserted.
    run(kernel, [
      { type: 'contentControl.insert', range: range(kernel, 0, 5, 0, 9), id: '7', tag: 'name', lock: 'contentLocked' },
      { type: 'contentControl.insert', blockIds: ids(kernel).slice(1), id: '8', title: 'Rest' },
    ])
    expect(() => run(kernel, { type: 'text.insert', at: at(kernel, 0, 7), text: 'x' })).toThrow('locked')
    // Filling a control by its data works in spite of the content lock that has just refused
    // typing. The three lines replace two paragraphs, so the control's list of blocks has to grow
    // with them.
    run(kernel, [
      { type: 'contentControl.data.set', id: '7', values: [{ kind: 'text', text: 'Ann' }] },
      { type: 'contentControl.data.set', id: '8', values: [{ kind: 'text', text: 'a\nb\nc' }] },
    ])
    expect(texts(kernel)).toEqual(['Name Ann', 'a', 'b', 'c'])
    expect(kernel.document.contentControls[1]).toMatchObject({ blockIds: ids(kernel).slice(1) })
    // Unwrapping keeps the text and drops only the control, while deleting takes the paragraphs
    // inside along.
    run(kernel, [
      { type: 'contentControl.unwrap', id: '7' },
      { type: 'contentControl.delete', id: '8' },
    ])
    expect([texts(kernel), kernel.document.contentControls]).toEqual([['Name Ann'], []])
  })

  test('go with their text when paragraphs are cut and joined', () => {
    const kernel = openDocument(body('One', 'Two here'))
    run(kernel, { type: 'contentControl.insert', range: range(kernel, 1, 4, 1, 8), id: '7', tag: 'name' })
    run(kernel, { type: 'paragraph.split', at: at(kernel, 1, 2) })
    expect(kernel.document.contentControls).toMatchObject([{ id: '7', blockIds: [ids(kernel)[2]] }])
    // After the split the paragraphs are "One", "Tw" and "o here". The deletion joins the first
    // two to "Ow", and the merge adds the third, which brings its control into the first
    // paragraph.
    run(kernel, [
      { type: 'text.delete', range: range(kernel, 0, 1, 1, 1) },
      { type: 'paragraph.merge', firstBlockId: ids(kernel)[0]!, secondBlockId: ids(kernel)[2]! },
    ])
    expect(texts(kernel)).toEqual(['Owo here'])
    expect(kernel.document.contentControls).toMatchObject([{ id: '7', tag: 'name', blockIds: ids(kernel) }])
  })

  test('stay with the first half of a paragraph that is cut in them', () => {
    const kernel = openDocument(body('Name here'))
    run(kernel, { type: 'contentControl.insert', range: range(kernel, 0, 5, 0, 9), id: '7', tag: 'name' })
    const [before] = kernel.document.contentControls
    run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 7) })
    const groups: string[] = []
    walkInlineNodes(kernel.document.blocks, (node) => void (node.type === 'inlineGroup' && groups.push(node.id)))
    // Exactly one group may remain, with its old node id. A second one round "re" would be another
    // control with the same identity.
    expect([texts(kernel), groups]).toEqual([['Name he', 're'], [before!.inlineNodeId]])
  })

  test('may be put round others', () => {
    const kernel = openDocument(body('One', 'two', 'three'))
    const [one, two, three] = ids(kernel)
    // The outer control is added after the inner one and covers its block as well. The nesting is
    // checked after reopening, where the inner control must name the outer as its parent.
    run(kernel, [
      { type: 'contentControl.insert', blockIds: [one!], id: '7' },
      { type: 'contentControl.insert', blockIds: [one!, two!, three!], id: '8' },
    ])
    const again = new WordKernel()
    again.open(kernel.save())
    const controls = again.document.contentControls.map(({ id, blockIds, parentId }) => [
      id,
      blockIds?.length,
      parentId,
    ])
    // Sorted, because the order in which the controls are listed is not part of what is tested.
    expect(controls.toSorted()).toEqual([
      ['7', 1, '8'],
      ['8', 3, undefined],
    ])
  })

  test('ticks a box that is a whole paragraph, as forms have it', () => {
    const kernel = openDocument(
      `<w:sdt><w:sdtPr><w:id w:val="7"/><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml">
      <w14:checked w14:val="0"/></w14:checkbox></w:sdtPr><w:sdtContent>${body('☐')}</w:sdtContent></w:sdt>${body('end')}`,
    )
    const { id } = kernel.document.contentControls[0]!
    run(kernel, { type: 'checkBox.update', target: { kind: 'contentControl', id }, checked: true })
    expect(texts(kernel)).toEqual(['☒', 'end'])
    expect(kernel.document.contentControls[0]!.checkBox).toMatchObject({ checked: true })
    // Words beside it neither tick it nor go with its sign.
    run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: ' by Ann' })
    run(kernel, { type: 'checkBox.update', target: { kind: 'contentControl', id }, checked: false })
    expect(texts(kernel)).toEqual(['☐ by Ann', 'end'])
  })

  test.each(['contentControl', 'formField', 'symbol'] as const)('ticks a box that is a %s', (kind) => {
    const kernel = openDocument(body('Done: '))
    run(kernel, { type: 'checkBox.insert', at: at(kernel, 0, 6), kind })
    // Each kind of box is addressed in its own way: a control by its id, a form field by the id of
    // its field, a bare symbol by its position. Spreading false adds nothing, so just one of these
    // is set.
    const target = {
      kind,
      ...(kind === 'contentControl' && { id: kernel.document.contentControls[0]!.id }),
      ...(kind === 'formField' && { fieldId: fields(kernel)[0]!.id }),
      ...(kind === 'symbol' && { at: at(kernel, 0, 6) }),
    }
    run(kernel, { type: 'checkBox.update', target, checked: true })
    // A form field keeps its state in its data, so there is no changed sign in the text to look
    // for.
    if (kind === 'formField') expect(fields(kernel)[0]!.formField!.checkBox!.checked).toBe(true)
    else expect(texts(kernel)).toEqual(['Done: ☒'])
  })

  test('a ticked box that was a symbol of a font is ticked in the file, too', () => {
    const kernel = openDocument('<w:p><w:r><w:sym w:font="Wingdings" w:char="F0A8"/></w:r></w:p>')
    run(kernel, { type: 'checkBox.update', target: { kind: 'symbol', at: at(kernel, 0) }, checked: true })
    const again = new WordKernel()
    again.open(kernel.save())
    expect(texts(again)).toEqual(['☒'])
  })

  test('a box with the signs of a symbol font has them as symbols, which programs without the font know', () => {
    // The signs are given as 00FE and 00A8 but expected as F0FE and F0A8, the same codes moved up
    // by F000 into the private use area, as the symbol in the content is already written.
    const state = (name: string, sign: string) => `<w14:${name} w14:val="${sign}" w14:font="Wingdings"/>`
    const signs = state('checkedState', '00FE') + state('uncheckedState', '00A8')
    const kernel = openDocument(
      `<w:p><w:sdt><w:sdtPr><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml">${signs}</w14:checkbox></w:sdtPr>
      <w:sdtContent><w:r><w:sym w:font="Wingdings" w:char="F0A8"/></w:r></w:sdtContent></w:sdt></w:p>`,
    )
    const { id } = kernel.document.contentControls[0]!
    // Ticks and then unticks the same box, and reads each state from a freshly opened copy, so the
    // sign must have reached the file.
    const shown = [true, false].map((checked) => {
      run(kernel, { type: 'checkBox.update', target: { kind: 'contentControl', id }, checked })
      const again = new WordKernel()
      again.open(kernel.save())
      return texts(again)[0]
    })
    expect(shown).toEqual(['\uF0FE', '\uF0A8'])
  })
})
