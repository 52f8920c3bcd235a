/*
 * Turns a flat list of blocks and a flat list of content controls into a nested tree of segments.
 * `controlsAround` narrows the controls to those round one list and frees the outermost from
 * parents elsewhere; grouping starts at controls without a parent and works inwards.
 */
import type { ContentControl, WordBlock } from '@/word/model'

/** Blocks that one content control encloses, or a run of blocks that none does. */
export type ControlSegment<Block extends Pick<WordBlock, 'id'> = WordBlock> =
  | { readonly id: string; readonly control: ContentControl; readonly children: readonly ControlSegment<Block>[] }
  | { readonly id: string; readonly control?: undefined; readonly blocks: readonly Block[] }

const rootsOf = ({ rootBlockIds, blockIds = [] }: ContentControl): readonly string[] => rootBlockIds ?? blockIds

/**
 * Kept by the identity of the controls array: one that is changed in place would go on giving its
 * old answer.
 */
const enclosed = new WeakMap<readonly ContentControl[], ReadonlyMap<string, readonly ContentControl[]>>()

/** The controls that stand round blocks of one list, the outermost without parents. Most lists have none. */
export function controlsAround(
  blocks: readonly Pick<WordBlock, 'id'>[],
  controls: readonly ContentControl[],
): readonly ContentControl[] {
  if (controls.length === 0) return controls
  let byBlock = enclosed.get(controls)
  if (!byBlock) {
    const found = new Map<string, ContentControl[]>()
    for (const control of controls) {
      for (const id of control.inlineNodeId ? [] : rootsOf(control)) found.set(id, [...(found.get(id) ?? []), control])
    }
    enclosed.set(controls, (byBlock = found))
  }
  // Keyed by id, so a control round three of the blocks comes once, at its first block.
  const around = new Map(blocks.flatMap(({ id }) => byBlock.get(id) ?? []).map((control) => [control.id, control]))
  // In a cell, say, a control's parent may enclose the whole table. Left in place, that parent
  // would keep the grouping from ever reaching the control. A copy is changed, as the controls
  // themselves are shared.
  return [...around.values()].map((control) =>
    control.parentId !== undefined && !around.has(control.parentId) ? { ...control, parentId: undefined } : control,
  )
}

/** Groups blocks by the controls round them, those inside of a control by the controls in it. */
export function groupContentControlBlocks<Block extends Pick<WordBlock, 'id'>>(
  blocks: readonly Block[],
  controls: readonly ContentControl[],
  parentId?: string,
): ControlSegment<Block>[] {
  const owners = new Map<string, ContentControl>()
  for (const control of controls) {
    if (control.parentId === parentId) for (const id of rootsOf(control)) owners.set(id, control)
  }
  const segments: ControlSegment<Block>[] = []
  // Neighbours with the same owner form one run, and so do those with none: a, b, c with a control
  // round b give three segments. A control whose blocks lie apart gets several, which is why ids
  // also name the first block.
  for (let start = 0; start < blocks.length;) {
    const owner = owners.get(blocks[start]!.id)
    let end = start + 1
    while (end < blocks.length && owners.get(blocks[end]!.id) === owner) end++
    const run = blocks.slice(start, end)
    const first = run[0]!.id
    if (owner) {
      const id = `content-control-${owner.id}-${first}`
      segments.push({ id, control: owner, children: groupContentControlBlocks(run, controls, owner.id) })
    } else segments.push({ id: `blocks-${first}`, blocks: run })
    start = end
  }
  return segments
}

/** The text on a control's frame. */
export function contentControlLabel(
  { title, tag, type }: ContentControl,
  texts: { readonly generic: string; readonly tableOfContents: string },
): string {
  // An empty title falls through to the tag, too.
  return title || tag || (type === 'tableOfContents' ? texts.tableOfContents : texts.generic)
}

export const isContentLocked = ({ lock }: Pick<ContentControl, 'lock'>): boolean =>
  lock === 'contentLocked' || lock === 'sdtContentLocked'
