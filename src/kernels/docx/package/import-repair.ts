/*
 * Mends the main part of a package so that it can be read whole. The ids of notes and comments are
 * gathered first, because both the quick scan of the text and the later walk through the elements
 * check references against them. Only a part that the scan doesn't pass is parsed, walked by
 * PartRepair and written back. The work is a generator that pauses before its longer stretches;
 * repairImport is the form for callers that want just the result.
 */
import { finish, type Steps } from '@/kernels/frame'
import {
  type EditableElement,
  EditablePart,
  newEditableElement,
  OpenXmlPackage,
  PackageEditor,
  parsingXmlElement,
} from '@/ooxml'
import type { ImportRepair } from '@/word/session/model'
import { parseElement } from '../xml/element'

export interface RepairedPackage {
  /**
   * Empty when nothing was changed; `bytes` is then the very array that was passed in.
   */
  readonly repairsApplied: readonly ImportRepair[]
  readonly bytes: Uint8Array
}

/**
 * The attributes that hold a colour, by element. Elements that aren't listed keep whatever they
 * have.
 */
const COLORS: Readonly<Record<string, readonly string[]>> = {
  'w:color': ['w:val'],
  'w:shd': ['w:fill', 'w:color'],
  'w:top': ['w:color'],
  'w:bottom': ['w:color'],
  'w:left': ['w:color'],
  'w:right': ['w:color'],
}

/**
 * Six digits without a number sign: "FF0000" is a colour, while "#FF0000", "F00" and "red" are
 * not.
 */
const isColor = (value: string) => value === 'auto' || /^[0-9a-f]{6}$/i.test(value)

/** Mends what would keep a main part's content from being read whole. */
class PartRepair {
  /**
   * Messages by code, so that a hundred repairs of one kind are reported once.
   */
  readonly repairs = new Map<string, string>()
  /**
   * How to remove each bookmark's beginning whose end hasn't been met yet, by id. It is shared by
   * the whole walk, since a bookmark may begin in one paragraph and end in another.
   */
  private readonly openRanges = new Map<string, () => void>()

  constructor(
    private readonly notes: NoteIds,
    private readonly mendsColors: boolean,
  ) {}

  visit(element: EditableElement): void {
    for (const child of element.children) {
      const { name, attributes } = child
      const id = attributes['w:id'] ?? ''
      const drop = (code: string, message: string) => {
        this.repairs.set(code, message)
        element.drop(child)
      }
      // True for a cell with no children at all as well as for one with nothing but its
      // properties.
      if (name === 'w:tc' && !child.children.some((one) => one.name !== 'w:tcPr')) {
        this.repairs.set('emptyCell', 'Cells without a paragraph got an empty one.')
        child.insert(newEditableElement('w:p'))
      }
      // Elements that are no references have no set here and give undefined, so the comparison
      // with false leaves them alone.
      if (this.notes[name]?.has(id) === false) {
        drop('missingNote', 'References to missing notes and comments were removed.')
      } else if (name === 'w:bookmarkStart') {
        // Whether an end follows is known only after the walk, so the removal is stored for
        // finish() and forgotten once the end turns up.
        this.openRanges.set(id, () => drop('unclosedRange', 'Beginnings of bookmarks without an end were removed.'))
      } else if (name === 'w:bookmarkEnd' && !this.openRanges.delete(id)) {
        drop('unopenedRange', 'Ends of bookmarks without a beginning were removed.')
      }
      if (this.mendsColors) this.colors(child)
      this.visit(child)
    }
  }

  /**
   * Must follow the visit of the whole tree: any earlier, bookmarks whose ends are still to come
   * would lose their beginnings.
   */
  finish(): void {
    for (const drop of this.openRanges.values()) drop()
  }

  private colors(element: EditableElement): void {
    for (const key of COLORS[element.name] ?? []) {
      const { [key]: color } = element.attributes
      if (color === undefined || isColor(color)) continue
      this.repairs.set('invalidColor', 'Colours that are none became automatic.')
      element.set(key, 'auto')
    }
  }
}

type NoteIds = Readonly<Record<string, ReadonlySet<string>>>

/**
 * Three shapes of an empty cell: properties that close right before the cell does, self-closing
 * properties, and a cell with nothing in it.
 */
const EMPTY_CELL = /<\/w:tcPr>\s*<\/w:tc>|<w:tcPr\s*\/>\s*<\/w:tc>|<w:tc(?:\s[^>]*)?(?:\/>|>\s*<\/w:tc>)/
/**
 * The lookahead includes the closing quote, so w:fill="FFF" matches as wrong and w:fill="FFFFFF"
 * doesn't.
 */
const WRONG_COLOR =
  /<w:(?:color\b[^>]*?\sw:val|(?:shd|top|bottom|left|right)\b[^>]*?\sw:(?:fill|color))\s*=\s*["'](?!(?:auto|[0-9a-f]{6})["'])/i

/** Whether there is surely nothing to mend. Most files are sound, and to parse them only for this takes long. */
function isSound(source: string, notes: NoteIds, mendsColors: boolean): boolean {
  // The patterns below know only the prefix w. A part that doesn't declare it before its body
  // can't be judged by them and goes on to be parsed.
  const usesOtherPrefix = !/\sxmlns:w\s*=/.test(source.slice(0, source.indexOf(':body')))
  if (usesOtherPrefix || EMPTY_CELL.test(source) || (mendsColors && WRONG_COLOR.test(source))) return false
  // Follows bookmarks as PartRepair does, with ids alone: after the beginnings of 3 and 4 and the
  // end of 3, 4 is left over and the part isn't sound.
  const openRanges = new Set<string>()
  for (const [, name, attributes] of source.matchAll(/<w:(\w+Reference|bookmark\w+)\b([^>]*)>/g)) {
    const id = /\sw:id\s*=\s*["']([^"']*)/.exec(attributes!)?.[1] ?? ''
    if (name === 'bookmarkStart') openRanges.add(id)
    else if (name === 'bookmarkEnd' ? !openRanges.delete(id) : notes[`w:${name}`]?.has(id) === false) return false
  }
  return openRanges.size === 0
}

/** Mends what keeps a document from opening or would lose content. A sound file comes back as it is. */
export const repairImport = (bytes: Uint8Array, mendsColors: boolean): RepairedPackage =>
  finish(repairInSteps(bytes, mendsColors))

export function* repairInSteps(bytes: Uint8Array, mendsColors: boolean): Steps<RepairedPackage> {
  const file = new OpenXmlPackage(bytes)
  const { mainPart } = file
  const source = mainPart && file.load(mainPart)
  if (!mainPart || !source) return { repairsApplied: [], bytes }
  yield
  // Without such a part the set is empty, and every reference of that kind counts as missing.
  const ids = (kind: string, name: string) => {
    const path = file.relatedPart(mainPart, kind)
    const text = path && file.load(path)
    const elements = text ? parseElement(text).children : []
    return new Set(elements.filter((one) => one.name === name).map((one) => one.attributes['w:id'] ?? ''))
  }
  const notes: NoteIds = {
    'w:footnoteReference': ids('footnotes', 'w:footnote'),
    'w:endnoteReference': ids('endnotes', 'w:endnote'),
    'w:commentReference': ids('comments', 'w:comment'),
  }
  if (isSound(source, notes, mendsColors)) return { repairsApplied: [], bytes }
  yield
  const part = new EditablePart(source, yield* parsingXmlElement(source))
  const repair = new PartRepair(notes, mendsColors)
  repair.visit(part.root)
  repair.finish()
  // The scan may suspect a part in which the walk then finds nothing to change; the package isn't
  // written anew for that.
  if (!part.root.isTouched) return { repairsApplied: [], bytes }
  const editor = new PackageEditor(file, undefined)
  editor.write(mainPart, part.write())
  const repairsApplied = Array.from(repair.repairs, ([code, message]) => ({ code, partPath: mainPart, message }))
  return { repairsApplied, bytes: editor.finish() }
}
