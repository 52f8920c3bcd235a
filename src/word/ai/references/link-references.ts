/*
 * Plans the edits that turn written text into live references, without changing the document
 * itself. A command with `items` names each place and target outright, and anything unclear there
 * throws. Without them, caption and heading mentions are scanned and resolved, and doubtful ones
 * are listed as skipped. Both ways end in the same list of links, which is turned into delete and
 * insert commands. Those commands rely on offsets measured before any edit, so their order within
 * a paragraph matters.
 */
import {
  collectBookmarkTargets,
  type DocxCommand,
  findParagraph,
  type ReferenceOptions,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'
import type { SectionSelector } from '../sections'
import { type SemanticPlan, type SemanticPlanner, skippedFields, type SkippedPlace } from '../semantic-plan'
import { occurrences, paragraphsWithin, type TextFind, type TextMatch } from '../writing/text-anchor'
import { captionBookmarkName } from './caption-insertion'
import { type CaptionRecord, readLabels, requireLabels, scanCaptions } from './captions'
import { inlineSegmentMap, unsafeReason } from './inline-segments'
import {
  headingNumbers,
  resolveCaptionMention,
  resolveHeadingMention,
  scanCaptionMentions,
  scanHeadingMentions,
} from './mentions'

type InsertAs = ReferenceOptions['insertAs']

/** A stretch of text that becomes a reference, or gets one behind it. */
export interface LinkItem {
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly target: { readonly blockId: string; readonly type: 'caption' | 'heading' | 'numberedItem' }
  readonly insertAs: InsertAs
  /**
   * When false, the text stays and the reference is inserted at `end`.
   */
  readonly replace: boolean
}

export interface LinkOptions {
  readonly hyperlink?: boolean
  readonly textStyleId?: string
}

/** Items in one paragraph are worked through from its end, so that the places before stay where they are. */
export function fromTheEnd<Item extends { readonly blockId: string; readonly start: number }>(
  items: readonly Item[],
): Item[] {
  const groups = new Map<string, Item[]>()
  // Paragraphs keep the order in which they first appear. The arrays are built fresh here, so the
  // sort below leaves the caller's list untouched.
  for (const item of items) groups.set(item.blockId, [...(groups.get(item.blockId) ?? []), item])
  return [...groups.values()].flatMap((group) => group.sort((a, b) => b.start - a.start))
}

export const rangeOf = ({ blockId, start, end }: Pick<LinkItem, 'blockId' | 'start' | 'end'>) => ({
  anchor: { blockId, offset: start },
  focus: { blockId, offset: end },
})

export function buildReferenceInserts(
  items: readonly LinkItem[],
  { hyperlink = true, textStyleId }: LinkOptions = {},
): DocxCommand[] {
  return fromTheEnd(items).flatMap((item) => {
    // The delete has to come before the insert, which reuses its start. For a stretch from 10 to
    // 18, the text is deleted and the reference goes in at 10; with `replace` false there is no
    // delete and it goes in at 18.
    const { blockId, start, end, target, insertAs, replace } = item
    return [
      ...(replace ? [{ type: 'text.delete', range: rangeOf(item) } as const] : []),
      {
        type: 'reference.insert',
        at: { blockId, offset: replace ? start : end },
        targetId: target.blockId,
        targetType: target.type,
        insertAs,
        hyperlink,
        ...(textStyleId !== undefined && { textStyleId }),
      } as const,
    ]
  })
}

/** The one place where words stand that a caller wants to turn into something else. */
export function requireMatch(document: WordDocument, { blockId, within, text }: TextFind): TextMatch {
  // Equal results mean that both were given or neither was.
  if ((blockId === undefined) === (within === undefined)) {
    throw invalid('find needs exactly one of blockId or within.')
  }
  const single = blockId === undefined ? undefined : findParagraph(document, blockId)
  if (blockId !== undefined && !single) throw refusal('TargetNotFound', 'find.blockId is not a paragraph.')
  // Paragraphs in this set are left out before the search, so a match inside one is neither
  // counted nor listed among the candidates.
  const hidden = sensitiveBlockIds(document)
  const searched = (single ? [single] : paragraphsWithin(document, within)).filter(({ id }) => !hidden.has(id))
  const found = occurrences(searched, text)
  const [match] = found
  // No match and several matches are both refused, with different codes. The message carries the
  // full count, the candidates at most ten places.
  if (!match || found.length > 1) {
    const message = `find.text must match exactly once in its scope; it matched ${found.length} times.`
    throw refusal(match ? 'AmbiguousTarget' : 'TargetNotFound', message, {
      candidates: found.slice(0, 10).map(({ paragraph, start }) => ({ blockId: paragraph.id, offset: start })),
    })
  }
  // A single match can still overlap a link, field, comment, revision or object, which a plain
  // text replacement would damage. This check applies even when the item only wants a reference
  // behind the text.
  const reason = unsafeReason(inlineSegmentMap(match.paragraph), match.start, match.end)
  if (reason) {
    const message = `The matched text sits inside ${reason} content and cannot be rewritten.`
    throw refusal('UnsafeReplacement', message)
  }
  return match
}

interface CaptionTarget {
  readonly caption?: { readonly label: string; readonly number: string | number }
  readonly blockId?: string
  readonly key?: string
}

function resolveCaptionTarget(
  document: WordDocument,
  { caption, blockId, key }: CaptionTarget,
  captions: readonly CaptionRecord[],
): CaptionRecord {
  if ([caption, blockId, key].filter((one) => one !== undefined).length !== 1) {
    throw invalid('A reference target needs exactly one of caption, blockId or key.')
  }
  // A key is turned into a bookmark name and then into the block that holds the bookmark. If there
  // is no such bookmark, the id stays undefined, no caption matches and the target is refused as
  // not found.
  const name = key === undefined ? undefined : captionBookmarkName(key)
  const id = name === undefined ? blockId : collectBookmarkTargets(document).find((one) => one.name === name)?.blockId
  // The number is compared as a string, so a caller may pass 3 or "3".
  const found = captions.filter((one) =>
    caption ? one.label === caption.label && one.currentNumber === String(caption.number) : one.blockId === id,
  )
  const [target] = found
  if (!target || found.length > 1) {
    const message =
      'The reference target must resolve to exactly one real SEQ caption; convert plain-text captions with caption.normalize first.'
    const candidates = found.slice(0, 5).map((one) => one.blockId)
    throw refusal(target ? 'AmbiguousTarget' : 'TargetNotFound', message, { candidates })
  }
  // A plain-text caption has no field to refer to. It is found first and refused here, so that the
  // caller learns the remedy instead of being told that nothing matched.
  if (target.kind === 'plainText') throw invalid('That caption is plain text; run caption.normalize first.')
  return target
}

interface LinkCommand extends LinkOptions {
  readonly items?: readonly {
    readonly find: TextFind
    readonly target: CaptionTarget
    readonly insertAs?: InsertAs
    readonly replace?: boolean
  }[]
  readonly labels?: readonly string[]
  readonly headingLabels?: readonly string[]
  readonly within?: SectionSelector
  readonly insertAs?: InsertAs
}

function linkItems(document: WordDocument, command: LinkCommand): SemanticPlan {
  const { items = [], labels, within, insertAs = 'labelAndNumber' } = command
  if (labels || within) throw invalid('items cannot be combined with labels or within.')
  // Targets are looked up among the captions of the whole document, whatever scope an item's
  // `find` has.
  const captions = scanCaptions(document, requireLabels(document, undefined))
  const links: LinkItem[] = []
  for (const item of items) {
    const { paragraph, start, end } = requireMatch(document, item.find)
    // Offsets can only collide within a paragraph, so each item is checked against the earlier
    // links in the same one. Overlapping edits would make the later command work on offsets that
    // the earlier one has already moved.
    const others = links.filter(({ blockId }) => blockId === paragraph.id)
    if (others.some((one) => one.start === start)) throw invalid('Two items target the same text.')
    // Ranges are half-open, so 5 to 10 and 10 to 14 may stand side by side, while 5 to 10 and 9 to
    // 14 are refused.
    if (others.some((one) => one.start < end && one.end > start)) {
      throw invalid('Items target overlapping text in one paragraph.')
    }
    const target = resolveCaptionTarget(document, item.target, captions)
    links.push({
      blockId: paragraph.id,
      start,
      end,
      target: { blockId: target.blockId, type: 'caption' },
      insertAs: item.insertAs ?? insertAs,
      replace: item.replace ?? true,
    })
  }
  return { commands: buildReferenceInserts(links, command), result: { linked: links.length } }
}

/** Turns written mentions such as "see Figure 3" into references that follow their targets. */
export const planReferenceLink: SemanticPlanner = (document, input) => {
  const command = input as unknown as LinkCommand
  if (command.items) return linkItems(document, command)
  const { labels: asked, headingLabels = [], within, insertAs = 'labelAndNumber' } = command
  if (insertAs !== 'labelAndNumber') {
    throw invalid(
      'Automatic linking replaces the written mention, so it only supports insertAs labelAndNumber; use items for other forms.',
    )
  }
  // Caption labels are required when the caller names some, or when no heading labels are given
  // either. A call with heading labels alone takes whatever `readLabels` returns. An empty
  // `labels` list counts as not given.
  const needsLabels = Boolean(asked?.length) || headingLabels.length === 0
  const labels = needsLabels ? requireLabels(document, asked) : readLabels(document, undefined)
  const captions = scanCaptions(document, labels)
  const skipped: SkippedPlace[] = []
  const links: LinkItem[] = []
  // The scope narrows where mentions are looked for, not what they may point to: captions and
  // headings come from the whole document.
  const scope = within ? { within } : {}
  for (const mention of scanCaptionMentions(document, labels, new Set(captions.map(({ blockId }) => blockId)), scope)) {
    const resolution = resolveCaptionMention(mention, captions)
    // Mentions without a matching caption are passed over silently and don't appear among the
    // skipped places.
    if (mention.insideCaption || resolution.status === 'unresolved') continue
    const { blockId, start, end, text } = mention
    const isPlain = resolution.status === 'resolved' && resolution.target.kind === 'plainText'
    // The first reason that applies is the one reported. A compound mention such as "Figures 3 and
    // 4" is skipped because replacing its first part would leave the second number as typed text.
    const reason =
      resolution.status === 'ambiguous'
        ? 'ambiguous'
        : isPlain
          ? 'captionNotConverted'
          : mention.compound
            ? 'compound'
            : mention.unsafe
    if (reason) skipped.push({ blockId, start, text, reason })
    else if (resolution.status === 'resolved') {
      const target = { blockId: resolution.target.blockId, type: 'caption' } as const
      links.push({ blockId, start, end, target, insertAs: 'labelAndNumber', replace: true })
    }
  }
  const mentions = scanHeadingMentions(document, headingLabels, scope)
  const headings = mentions.length > 0 ? headingNumbers(document) : []
  for (const mention of mentions) {
    const resolution = resolveHeadingMention(mention, headings)
    const { blockId, start, end, text, numberStart, number } = mention
    const reason = resolution.status === 'ambiguous' ? 'ambiguous' : mention.unsafe
    // This comes before the reason is used, so a heading mention that matches nothing isn't
    // reported, even when it is also unsafe.
    if (resolution.status === 'unresolved') continue
    if (reason) skipped.push({ blockId, start, text, reason })
    else if (resolution.status === 'resolved') {
      const { blockId: targetId, kind: type } = resolution.target
      // Only the number is replaced here, so the word before it stays as typed. In "Section 2.1"
      // at offset 10, the range 18 to 21 becomes the reference. A dotted number asks for the full
      // context, a single one such as "2" for none.
      const form = number.includes('.') ? 'paragraphNumberFullContext' : 'paragraphNumberNoContext'
      links.push({
        blockId,
        start: numberStart,
        end,
        target: { blockId: targetId, type },
        insertAs: form,
        replace: true,
      })
    }
  }
  // Caption and heading links go through in one list, so that those sharing a paragraph are
  // ordered together from its end. Two separate calls would let the first shift the offsets of the
  // second.
  return {
    commands: buildReferenceInserts(links, command),
    result: { linked: links.length, ...skippedFields(skipped) },
  }
}
