/*
 * Saves the speaker notes of one slide into the package, adding a notes page and a notes master
 * where they are lacking. The page is the one the slide already leads to, else a copy of its
 * source slide's page, else a new one, made only when there is something to put on it. The text on
 * the page is read back and compared with the wanted notes before it is rewritten. A new page has
 * to be related to its master before it is opened, since the inheritance for its text is looked up
 * through that relationship.
 */
import { isEqual } from '@/schema'
import type { Steps } from '@/kernels/frame'
import type { PptxElement, PptxSlide } from '@/presentation/model'
import type { DeckReader } from '../read/deck'
import { inheritedShapes, placeholderOf } from '../read/placeholders'
import { shapeCascade } from '../read/shape'
import { readNotesPart, shapeTreeOf } from '../read/slide'
import { readParagraphs } from '../text/paragraphs'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { copyPart } from './copy-part'
import { nextPath } from './media'
import { writeParagraphs } from './paragraphs'
import { PartWriter, type SaveContext } from './part-writer'
import { emptyPart, modelFinder } from './slide'
import { TreeWriter } from './slide-tree'

const TYPES = 'application/vnd.openxmlformats-officedocument.presentationml'

/**
 * `idx` is a whole piece of markup with its leading space, such as ` sz="quarter" idx="3"`, and an
 * empty one leaves the attribute out. `box` and `text` are markup too, and nothing here is
 * escaped.
 */
const placeholder = (id: number, name: string, type: string, idx: string, box: string, text: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks noGrp="1"${type === 'sldImg' ? ' noRot="1" noChangeAspect="1"' : ''}/></p:cNvSpPr>` +
  `<p:nvPr><p:ph type="${type}"${idx}/></p:nvPr></p:nvSpPr><p:spPr>${box}</p:spPr>${text}</p:sp>`

const BODY = '<p:txBody><a:bodyPr/><a:lstStyle/><a:p/></p:txBody>'

/** The master that pages of notes need; its theme is that of the slides. */
function notesMaster({ editor }: SaveContext, presentation: string, theme: string | undefined): string {
  const [known] = editor.relationshipsOf(presentation, 'notesMaster')
  if (known) return known[1]
  const path = nextPath(editor, 'ppt/notesMasters/notesMaster', 'xml')
  // Lengths are in EMU, 914,400 to the inch. The image box is 6 by 3.375 inches, which is 16:9,
  // and ends at 4,229,100, just above the notes at 4,400,550.
  const box = (x: number, y: number, cx: number, cy: number) =>
    `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>`
  const shapes =
    placeholder(
      2,
      'Slide Image Placeholder 1',
      'sldImg',
      ' idx="2"',
      box(685_800, 1_143_000, 5_486_400, 3_086_100),
      '',
    ) +
    placeholder(
      3,
      'Notes Placeholder 2',
      'body',
      ' sz="quarter" idx="3"',
      box(685_800, 4_400_550, 5_486_400, 3_600_450),
      BODY,
    )
  const map =
    '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>' +
    '<p:notesStyle><a:lvl1pPr marL="0" algn="l"><a:defRPr sz="1200"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:latin typeface="+mn-lt"/></a:defRPr></a:lvl1pPr></p:notesStyle>'
  const content = emptyPart('notesMaster', '', map).replace('</p:spTree>', `${shapes}</p:spTree>`)
  editor.add({ path, contentType: `${TYPES}.notesMaster+xml`, content })
  // The master gets a theme part of its own with the same text, not a relationship to the one the
  // slides use. Without a theme the master is added without that relationship.
  if (theme) {
    const copy = nextPath(editor, 'ppt/theme/theme', 'xml')
    editor.add({
      path: copy,
      contentType: 'application/vnd.openxmlformats-officedocument.theme+xml',
      content: editor.text(theme)!,
    })
    editor.relate(path, 'theme', copy)
  }
  const id = editor.relate(presentation, 'notesMaster', path)
  const text = editor.text(presentation)!
  const list = `<p:notesMasterIdLst><p:notesMasterId r:id="${id}"/></p:notesMasterIdLst>`
  // The schema wants the list of notes masters right after that of slide masters, so it goes
  // behind that closing tag. The relationship comes first because the list names its id.
  editor.write(
    presentation,
    text.replace(/<\/(\w+:)?sldMasterIdLst>/, (end) => end + list),
  )
  return path
}

function newNotes(save: SaveContext, reader: DeckReader, slidePath: string): string {
  const { editor } = save
  const path = nextPath(editor, 'ppt/notesSlides/notesSlide', 'xml')
  // Neither placeholder has a box or text style of its own: position and size come from the
  // master's placeholders of the same type.
  const shapes =
    placeholder(2, 'Slide Image Placeholder 1', 'sldImg', '', '', '') +
    placeholder(3, 'Notes Placeholder 2', 'body', ' idx="1"', '', BODY)
  const content = emptyPart('notes', '', '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>').replace(
    '</p:spTree>',
    `${shapes}</p:spTree>`,
  )
  editor.add({ path, contentType: `${TYPES}.notesSlide+xml`, content })
  const presentation = reader.presentation.path
  const theme = reader.firstMaster && editor.relatedPart(reader.firstMaster, 'theme')
  editor.relate(path, 'notesMaster', notesMaster(save, presentation, theme))
  editor.relate(path, 'slide', slidePath)
  // Slide and page name each other, so both directions are needed. This one is what a later look
  // for the slide's `notesSlide` follows.
  editor.relate(slidePath, 'notesSlide', path)
  return path
}

/** The page of notes that a copied slide brings along, with all that stands on it. */
function copiedNotes({ editor, deck }: SaveContext, slide: PptxSlide, slidePath: string): string | undefined {
  const { copyOf, notesSlide } = slide
  if (copyOf === undefined || !notesSlide) return undefined
  // The relationship is looked up in the package as it was opened, while the part itself must
  // still be there in the one being saved.
  const source = deck.file.loadRelationships(copyOf).find(({ kind }) => kind === 'notesSlide')?.partPath
  if (source === undefined || !editor.has(source)) return undefined
  // The map puts the new slide in the place of the copied one, so that the page leads back to the
  // slide it now belongs to.
  const path = copyPart(editor, source, new Map([[copyOf, slidePath]]))
  editor.relate(slidePath, 'notesSlide', path)
  return path
}

/** Puts what else stood on the notes page of a slide from elsewhere onto its new one. */
function* writeOthers(others: readonly PptxElement[], { id }: PptxSlide, part: PartWriter): Steps<void> {
  const tree = shapeTreeOf(part.root) as EditableElement | undefined
  if (!tree || others.length === 0) return
  const own = readNotesPart(part.scope, id).elements
  const writer = new TreeWriter(tree, `${id}.notes`, part, modelFinder(part), part.path)
  // `includes` compares by identity, so the elements just read from the page have to be passed on
  // as the same objects to count as already there.
  yield* writer.write([...own, ...others], (element) => own.includes(element))
}

/** Writes the speaker's notes of a slide; a page for them is made on first use. */
export function* writeNotes(save: SaveContext, reader: DeckReader, slide: PptxSlide, slidePath: string): Steps<void> {
  const notes = slide.notes ?? []
  const known = save.editor.relatedPart(slidePath, 'notesSlide') ?? copiedNotes(save, slide, slidePath)
  // A page that is there or was copied has its other shapes already. Only a new page needs them,
  // without placeholders, because it brings its own two.
  const others = known === undefined ? (slide.notesSlide?.elements ?? []).filter((one) => !one.placeholder) : []
  // Paragraphs without runs count as no notes, and so does an empty list, for which `every` is
  // true.
  if (known === undefined && others.length === 0 && notes.every(({ runs }) => runs.length === 0)) return
  const path = known ?? newNotes(save, reader, slidePath)
  const masterPath = save.editor.relatedPart(path, 'notesMaster')
  // The writer reads the part's relationships when it is made, so the page must have all of its
  // own by now.
  const part = new PartWriter(save, path, save.editor.text(path)!, reader.masterInheritance(masterPath))
  yield* writeOthers(others, slide, part)
  const shapes = (shapeTreeOf(part.root) as EditableElement | undefined)?.children ?? []
  const bodies = shapes.filter((one) => placeholderOf(one)?.type === 'body')
  const [shape] = bodies
  const cascade =
    shape && shapeCascade(shape, inheritedShapes(part.scope.inheritance, placeholderOf(shape)), 'body', part.scope)
  const text = shape?.child('p:txBody')
  // A copied page can say the right thing already.
  if (cascade && text ? isEqual(readParagraphs(text, cascade, part.scope), notes) : notes.length === 0) {
    part.finish()
    return
  }
  // With several bodies the first was good enough for comparing, but none is written: the slide
  // gets a diagnostic instead.
  if (!cascade || bodies.length > 1) {
    save.diagnostics.push({
      code: 'speakerNotesNotWritten',
      message: 'The speaker notes of a slide could not be saved: its notes page has no single place for them.',
      slideId: slide.id,
      notesPath: path,
      reason: bodies.length > 1 ? 'several body placeholders' : 'no body placeholder',
    })
    return
  }
  const body = text ?? shape.insert(fragment(BODY))
  // One empty paragraph stands for no notes, so that text already on the page is cleared.
  writeParagraphs(body, notes.length > 0 ? notes : [{ runs: [] }], cascade, part)
  if (!body.child('a:p')) body.insert(newElement('a:p'))
  part.finish()
}
