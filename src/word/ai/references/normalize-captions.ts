/*
 * Plans the change from typed caption numbers to sequence fields and, if asked, from mentions of
 * those captions to references. The order is fixed: all checks run first, then the number edits,
 * one restyling command and finally the links. Mentions are resolved against the numbers as
 * written, before any renumbering. Once the changes are applied, `finalize` reads the changed
 * document to report which numbers moved and which mentions may now mislead.
 */
import { type DocxCommand, findParagraph, inlineText, parseSeqInstruction, styleKind } from '@/word/model'
import { invalid, refusal } from '../errors'
import type { SectionSelector } from '../sections'
import { type SemanticPlanner, skippedFields, type SkippedPlace } from '../semantic-plan'
import { captionNumberWarnings, captionStyle, requireLabels, scanCaptions } from './captions'
import { inlineSegmentMap, unsafeReason } from './inline-segments'
import { buildReferenceInserts, type LinkItem, rangeOf } from './link-references'
import { resolveCaptionMention, scanCaptionMentions } from './mentions'

interface NormalizeCommand {
  readonly labels?: readonly string[]
  readonly numbering?: 'renumber' | 'preserve'
  readonly linkMentions?: boolean
  readonly styleId?: string
  readonly within?: SectionSelector
  readonly limit?: number
}

const MOST_AMBIGUOUS = 50
const MOST_NUMBERS = 50

/** Turns typed caption numbers into fields that count, and what the text says of them into references. */
export const planCaptionNormalize: SemanticPlanner = (document, input) => {
  const command = input as unknown as NormalizeCommand
  const { numbering = 'renumber', linkMentions = true, within, limit = 200 } = command
  const labels = requireLabels(document, command.labels)
  const style =
    command.styleId === undefined ? captionStyle(document) : document.styles.find(({ id }) => id === command.styleId)
  // Only a style that the caller asked for has to exist and be a paragraph style. If there is no
  // default caption style, restyling is simply left out.
  if (command.styleId !== undefined && (!style || styleKind(style) !== 'paragraph')) {
    throw refusal('StyleRoleUnresolved', `Paragraph style not found: ${command.styleId}`)
  }
  // The whole document is scanned even when `within` is set, because number conflicts and mention
  // targets can lie outside it. Only the captions to convert are narrowed.
  const all = scanCaptions(document, labels)
  const candidates = (within ? scanCaptions(document, labels, within) : all).filter(({ kind }) => kind === 'plainText')
  if (linkMentions && numbering === 'renumber' && limit < candidates.length) {
    throw invalid(
      'Linking mentions while renumbering must convert every caption in one call, because mentions are resolved against the numbers as written. Raise `limit`, narrow `within`, or use numbering "preserve" to work in batches.',
    )
  }
  const taken = candidates.slice(0, limit)
  const warnings = captionNumberWarnings(all)
  // The warnings cover the whole document, so a duplicate outside `within` stops a preserving run
  // as well.
  if (numbering === 'preserve' && warnings.some((one) => one.startsWith('duplicateNumber'))) {
    const message = 'Captions share an authored number, so numbering "preserve" cannot give each field a unique result.'
    throw refusal('NumberingConflict', message)
  }

  const commands: DocxCommand[] = []
  const skipped: SkippedPlace[] = []
  const restyled: string[] = []
  // This filter also does the work: it queues the commands for each caption and keeps those that
  // could be converted. A caption left out here can't become a link target below.
  const converted = taken.filter((caption) => {
    const { paragraph, blockId, label, authoredNumber, numberStart: start, numberEnd: end } = caption
    const reason = unsafeReason(inlineSegmentMap(paragraph), start, end)
    if (reason) {
      skipped.push({ blockId, start, text: `${label} ${authoredNumber}`, reason: `caption:${reason}` })
      return false
    }
    // The typed number is deleted and the field put in at the same offset. With "preserve", a
    // typed "7" also gives `resetTo: 7`, so the field shows the number that was there before.
    commands.push(
      { type: 'text.delete', range: rangeOf({ blockId, start, end }) },
      {
        type: 'field.insert',
        at: { blockId, offset: start },
        field: 'sequence',
        identifier: label,
        ...(numbering === 'preserve' && { behavior: 'reset', resetTo: Number.parseInt(authoredNumber, 10) }),
      },
    )
    // Captions that already have the style are left alone; the others share one format command.
    if (style && paragraph.styleId !== style.id) restyled.push(blockId)
    return true
  })
  if (style && restyled.length > 0) {
    commands.push({ type: 'paragraph.format', blockIds: restyled, format: { styleId: style.id } })
  }

  const links: LinkItem[] = []
  const unresolved: string[] = []
  if (linkMentions && converted.length > 0) {
    const isTarget = new Set(converted.map(({ blockId }) => blockId))
    // Targets are captions that are fields already or become fields in this call. A mention of a
    // caption that stays plain text therefore ends up unresolved.
    const targets = all.filter(({ kind, blockId }) => kind === 'sequence' || isTarget.has(blockId))
    for (const mention of scanCaptionMentions(document, labels, new Set(all.map(({ blockId }) => blockId)))) {
      // Skipping these also keeps the link offsets valid: the number edits queued earlier change
      // the text of caption paragraphs, and no link is placed in one.
      if (mention.insideCaption) continue
      const { blockId, start, end, text, label, number } = mention
      const resolution = resolveCaptionMention(mention, targets)
      const reason = mention.compound ? 'compound' : mention.unsafe
      if (resolution.status === 'ambiguous') {
        // The limit looks at the length of the whole skipped list, which also holds places with
        // other reasons.
        if (skipped.length < MOST_AMBIGUOUS) skipped.push({ blockId, start, text, reason: 'ambiguous' })
      } else if (resolution.status === 'unresolved') {
        // Kept for `finalize`, because renumbering may give some caption this very number.
        if (!mention.unsafe) unresolved.push(`${label} ${number}`)
      } else if (reason) skipped.push({ blockId, start, text, reason })
      else {
        const target = { blockId: resolution.target.blockId, type: 'caption' } as const
        links.push({ blockId, start, end, target, insertAs: 'labelAndNumber', replace: true })
      }
    }
    commands.push(...buildReferenceInserts(links))
  }
  return {
    commands,
    result: {
      converted: converted.length,
      linked: links.length,
      total: candidates.length,
      remaining: candidates.length - taken.length,
      ...(warnings.length > 0 && { warnings }),
      ...skippedFields(skipped),
    },
    finalize(changed) {
      // Lists only numbers that changed. A caption typed as "Figure 5" whose field now shows 3
      // gives an entry with `authored` "5" and `current` "3"; one that still shows 5 gives none.
      const numberMap = converted.flatMap(({ blockId, label, authoredNumber: authored }) => {
        const paragraph = findParagraph(changed, blockId)
        const fields = paragraph ? inlineSegmentMap(paragraph).fields : []
        // Takes the first sequence field in the paragraph, as the map lists fields by their start.
        const field = fields.find(({ node }) => parseSeqInstruction(node.instruction))
        const current = field && inlineText(field.node.children)
        return current === undefined || current === authored ? [] : [{ label, authored, current, blockId }]
      })
      // If the text said "Figure 4" while no caption had that number, and renumbering turns 5 into
      // 4, the mention now seems to fit a caption it may never have meant. The second scan finds
      // such cases; with "preserve" it isn't needed, as the numbers stay.
      const current = numbering === 'renumber' && unresolved.length > 0 ? scanCaptions(changed, labels) : []
      const numbers = new Set(current.map((one) => `${one.label} ${one.currentNumber}`))
      const stale = [...new Set(unresolved)].filter((one) => numbers.has(one))
      const staleWarning = `staleMention: ${stale.slice(0, 5).join(', ')} had no caption when written and now matches a renumbered caption; check ${stale.length === 1 ? 'it' : 'them'} before running reference.link.`
      return {
        ...(numberMap.length > 0 && { numberMap: numberMap.slice(0, MOST_NUMBERS) }),
        ...(stale.length > 0 && { warnings: [...warnings, staleWarning] }),
      }
    },
  }
}
