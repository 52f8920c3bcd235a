import type { VsdxComment } from '@/diagram/model'
import type { OpenXmlPackage } from '@/ooxml'
import { attributesOf, openVisioXml, type Sheet } from '../sheet/sheet'

export interface PlacedComment {
  readonly pageId: number
  /** The shape in the file, which may be a group's member. */
  readonly shapeId: number | undefined
  readonly comment: VsdxComment
}

/** All comments of a drawing in the order of the file. Those that make no sense are left out. */
export function readComments(file: OpenXmlPackage, mainPart: string, sheet: Sheet): PlacedComment[] {
  const part = file.relatedPart(mainPart, 'comments')
  const text = part && file.load(part)
  if (!text) return []
  const parents = new Map([...readReplies(file), ...readOwnReplies(sheet)])
  const authors = new Map<string, string>()
  const found: PlacedComment[] = []
  const xml = openVisioXml(text)
  while (xml.next()) {
    if (xml.kind !== 'start') continue
    if (xml.name === 'AuthorEntry') {
      const { ID = '', Name, ResolutionID } = attributesOf(xml)
      authors.set(ID, Name ?? ResolutionID ?? '')
    } else if (xml.name === 'CommentEntry') {
      const { AuthorID = '', PageID, ShapeID, Date: date = '', Done, CommentID = '' } = attributesOf(xml)
      const parent = parents.get(CommentID)
      found.push({
        pageId: Number(PageID),
        shapeId: ShapeID === undefined ? undefined : Number(ShapeID),
        comment: {
          id: `comment-${CommentID}`,
          author: authors.get(AuthorID) ?? '',
          createdAt: isoTime(date),
          text: xml.readText(),
          ...(parent !== undefined && { parentId: `comment-${parent}` }),
          ...(Done === '1' && { resolved: true }),
        },
      })
    }
  }
  return found
}

/** Replies stand in a part of newer programs. */
export function readReplies(file: OpenXmlPackage): Map<string, string> {
  const parents = new Map<string, string>()
  const name = [...file.entries.keys()].find((path) => /moderncomments\.xml$/i.test(path))
  const text = name && file.load(name)
  if (!text) return parents
  const xml = openVisioXml(text)
  while (xml.next()) {
    if (xml.kind !== 'start') continue
    const attributes = attributesOf(xml)
    const id = attributes.CommentID ?? attributes.ID
    if (id !== undefined && attributes.ParentID !== undefined) parents.set(id, attributes.ParentID)
  }
  return parents
}

/** Replies that were written here stand in a row of the drawing's sheet, such as "7:5 8:5". */
export const REPLIES_ROW = 'QrnReplies'

function readOwnReplies(sheet: Sheet): [string, string][] {
  const text = sheet.sections.get('User')?.rows.get(REPLIES_ROW)?.cells.get('Value')?.value ?? ''
  return Array.from(text.matchAll(/(\d+):(\d+)/g), ([, id, parent]) => [id!, parent!])
}

/** Times without a zone count as world time: the same everywhere. */
function isoTime(text: string): string {
  const match = /^(\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[-+]\d\d:?\d\d)?$/.exec(text)
  return match ? `${match[1]}${match[2] ?? 'Z'}` : text
}
