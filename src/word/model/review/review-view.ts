import type { ParagraphBlock } from '../records/block'
import type { TextFormat } from '../records/format'
import type { InlineNode, PictureNode, RevisionNode } from '../records/inline'

/** What a tracked change shows: "final" and "all" leave out deletions, "original" shows what stood there before. */
export function revisionChildrenForView(node: RevisionNode, view: string): readonly InlineNode[] {
  if (view === 'final' || view === 'all') return node.changeType === 'delete' ? [] : node.children
  if (view !== 'original') return node.children
  if (node.changeType === 'insert') return []
  return node.changeType === 'format' && node.previousChildren?.length ? node.previousChildren : node.children
}

type Facts<Fact> = Readonly<Record<string, Fact>>

const factsOf = <Fact>(value: unknown): Facts<Fact> | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Facts<Fact>) : undefined

/** A soft line break's id to the format of its run. */
export const sourceSoftBreakFormats = (paragraph: ParagraphBlock) =>
  factsOf<TextFormat>(paragraph.__docxSourceSoftBreakFormats)

type PictureFacts = Facts<{ readonly baselineOffsetPt?: unknown }>

export const sourcePictureFacts = (paragraph: ParagraphBlock): PictureFacts | undefined =>
  factsOf(paragraph.__docxSourcePictureFacts)

/** How far a picture in the line stands above its baseline, in points. */
export function pictureBaselineOffset(facts: PictureFacts | undefined, picture: PictureNode): number {
  const isFloating = picture.wrap !== undefined && picture.wrap !== 'inline'
  if (isFloating || !facts || !Object.hasOwn(facts, picture.id)) return 0
  const offset = facts[picture.id]?.baselineOffsetPt
  return typeof offset === 'number' && Number.isFinite(offset) ? offset : 0
}
