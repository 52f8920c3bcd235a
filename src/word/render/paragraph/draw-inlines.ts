/*
 * Turns the inline nodes of a paragraph into Vue elements. `drawInlines` walks siblings and
 * carries the running text offset, `drawInline` picks the drawing by node type, and container
 * nodes call `drawInlines` again for their children. What a container means for its content
 * travels down in a copied `context`: being inside a link, a strike line, or the zero length of
 * deleted text. Objects that float aren't returned but pushed to the `floating` list, which the
 * copies share, so the caller finds them there after the walk. A node that draws nothing still
 * moves the offset on, because places count the document's text and not the elements.
 */
import { h, type VNode } from 'vue'
import {
  type BreakNode,
  type ContentControl,
  type DrawingNode,
  type EndnoteReferenceNode,
  fieldLinkTarget,
  type FieldNode,
  fieldTypeOf,
  formSignText,
  type FootnoteReferenceNode,
  type GroupNode,
  type InlineNode,
  inlineNodeLength,
  isFormList,
  isFormSign,
  isFormText,
  isHiddenHyperlinkField,
  isPageNumberField,
  isTcField,
  mergeFormats,
  type PictureNode,
  revisionChildrenForView,
  type RevisionNode,
  type ShapeNode,
  type TabNode,
  type TextFormat,
  type TextNode,
  walkNodes,
} from '@/word/model'
import { expandFontFamilyStack } from '@/text/fonts'
import { fontRuns, isInline, NOTE_MARK_SCALE, objectExtents } from '../../layout'
import { contentControlFrameStyle } from '../controls/control-presentation'
import { cssText, pt, px, type Declarations } from '../declarations'
import { wordAttributes as marks, wordClasses as classes } from '../marks'
import WordEdge from '../objects/WordEdge.vue'
import WordEquation from '../objects/WordEquation.vue'
import WordInlineObject from '../objects/WordInlineObject.vue'
import { isMarkedView, revisionKind, revisionVisibility } from '../review/review-display'
import { revisionMarkStyle } from '../review/mark-style'
import { decorationStyle, familyStyle, inlineRunStyle } from '../runs/run-style'
import { drawText, runFormat, struckThrough, TEXT_CLASS } from '../runs/text-run'
import type { InlineContext } from './inline-context'
import type { ParagraphLines } from './line-heights'

const INLINE = 'qrn-kit-docx-word-inline'

/** The elements of a paragraph's nodes. `offset` is the place of the first one. */
export function drawInlines(nodes: readonly InlineNode[], offset: number, context: InlineContext): VNode[] {
  const drawn: VNode[] = []
  let at = offset
  for (const node of nodes) {
    const elements = drawInline(node, at, context)
    if (Array.isArray(elements)) drawn.push(...elements)
    else if (elements) drawn.push(elements)
    // With a text of length 3 at offset 5, the next node starts at 8. Inside deleted text
    // `context.length` is 0, so the offset stands still and every node there has the place where
    // the deletion begins.
    if (context.length === undefined) at += inlineNodeLength(node)
  }
  return drawn
}

/** While a text is written, Tab belongs to it. */
const linkRole = ({ rendering, isInLink }: InlineContext) =>
  isInLink ? {} : { role: 'link', tabindex: rendering.readonly && !rendering.exporting ? 0 : undefined }

/**
 * The end is exclusive: offset 4 and length 3 give 4 to 7. A length of 0 gives an equal start and
 * end.
 */
const placeOf = (offset: number, length: number) => ({
  [marks.inlineOffsetStart]: offset,
  [marks.inlineOffsetEnd]: offset + length,
})

function drawInline(node: InlineNode, offset: number, context: InlineContext): VNode | VNode[] | undefined {
  // The length from the context wins over the node's own, so that deleted content takes up no
  // places.
  const length = context.length ?? inlineNodeLength(node)
  const place = placeOf(offset, length)
  switch (node.type) {
    case 'text':
      return drawText(node, offset, context)
    case 'tab':
      return drawTab(node, place, context)
    case 'break':
      return drawBreak(node, place, context)
    case 'footnoteReference':
    case 'endnoteReference':
      return drawNoteReference(node, place, context)
    case 'math': {
      const { column, textFormat, lines } = context
      return h(WordEquation, { key: node.id, node, offset, column, textFormat, shiftPt: lines.shiftPt })
    }
    case 'inlinePicture':
    case 'inlineShape':
    case 'inlineDrawing': {
      // Returning nothing here doesn't shift what follows, as `drawInlines` adds the node's length
      // all the same.
      if (node.type === 'inlinePicture' && node.runHidden && !context.showsHidden) return undefined
      const object = h(WordInlineObject, { key: node.id, node, offset, column: context.column })
      // Without a `floating` list, an object that isn't inline is drawn in the line too. It then
      // has no `own` height, so only the room below can apply to it.
      if (isInline(node) || !context.floating) {
        const { belowObjectPx: below = 0, aboveObjectPx: least = 0, isObjectCentred } = context.lines
        const own = isInline(node) ? objectHeight(node, context) : undefined
        // With an object of 30px, a pitch of 20px and no `least`, `above` is 40px, so the object
        // is low and the line must be held open for it. An object that fills its grid lines
        // exactly needs no help and is returned as it is, unless there is room to keep below.
        const above = own === undefined ? 0 : Math.max(least, onGrid(own, context.lines))
        const isLow = own !== undefined && own < above
        if (!below && !isLow) return object
        // Centring lowers the room rather than raising the object. With `own` 30, `above` 40 and
        // `below` 4, `lift` is 5: the room is 44px high and starts 9px under the baseline, ending
        // 35px above it, which leaves 5px over the object. Where `least` is what makes the line
        // taller than the object, nothing is centred.
        const lift = isObjectCentred && isLow && own > least ? (above - own) / 2 : 0
        // Without a height the room is an empty box lowered by `below`, which is enough to stretch
        // the line downwards.
        const height = isLow ? `;height:${px(above + below)}` : ''
        const style = `display:inline-block;vertical-align:${px(-below - lift)}${height}`
        const room = h('span', { contenteditable: 'false', style })
        // Behind an object as wide as its line, the room would take a line of its own.
        return h('span', { key: `${node.id}-line`, style: 'white-space:nowrap' }, [object, room])
      }
      const { changed } = context
      // A floating object leaves the element of its revision, so it takes the marks of the change
      // along in a wrapper of its own.
      context.floating.push(changed ? h('span', { key: `${node.id}-changed`, ...changed }, [object]) : object)
      return undefined
    }
    case 'field':
      return drawField(node, offset, context)
    case 'revision':
      return drawRevision(node, offset, context)
    case 'commentAnchor': {
      const { comments, commentLabel, exporting, review } = context.rendering
      const { showComments, hiddenReviewers } = review.preferences
      // Answers stand at the same words as their thread, and in files have a mark of their own.
      const isMeant = ({ id }: { readonly id: string }) => id === node.commentId
      const thread = comments.find((one) => isMeant(one) || one.replies?.some(isMeant))
      const { author = '', text = '' } = thread ?? {}
      // The author checked is the one who began the thread, also where the anchor belongs to an
      // answer. When the comment isn't shown, the span and its comment id stay; only the class,
      // the role and the description go.
      const isShown = showComments && !exporting && !hiddenReviewers.includes(author)
      const className = isShown ? `${INLINE} ${classes.comment}` : INLINE
      const said = isShown && { role: 'mark', 'aria-description': `${commentLabel}: ${text}` }
      const props = { key: node.id, class: className, [marks.commentId]: node.commentId, ...said }
      return h('span', props, drawInlines(node.children, offset, context))
    }
    case 'hyperlink': {
      const { url, anchor, tooltip } = node
      // A url "page" with the anchor "top" gives "page#top"; the anchor alone gives "#top".
      const target = url ? (anchor ? `${url}#${anchor}` : url) : `#${anchor ?? ''}`
      const props = {
        key: node.id,
        class: `${INLINE} ${INLINE}--hyperlink`,
        'data-word-hyperlink': target,
        title: tooltip,
        ...linkRole(context),
      }
      // `isInLink` keeps a link field inside this one from getting a second link role and tab
      // stop.
      return h('span', props, drawInlines(node.children, offset, { ...context, isInLink: true }))
    }
    case 'inlineGroup':
      return drawGroup(node, offset, context)
    // A bookmark has no element. Its children join those of its neighbours, starting at the same
    // offset.
    case 'bookmark':
      return drawInlines(node.children, offset, context)
  }
}

/** Nothing where the file doesn't tell it. */
function objectHeight(node: PictureNode | DrawingNode | ShapeNode, { rendering }: InlineContext): number | undefined {
  if (node.heightPx === undefined || node.type === 'inlineShape') return node.heightPx
  return objectExtents(node, rendering.settings.compatibilityMode).height
}

/**
 * Rounds a height up to whole grid lines: with a pitch of 20, 41 becomes 60. The 0.001 forgives
 * rounding errors, so 40.01 stays at 40 instead of taking a third line. Without a pitch the result
 * is 0, and the caller's `Math.max` then leaves its other value.
 */
const onGrid = (height: number, { objectPitchPx: pitch }: ParagraphLines): number =>
  pitch ? Math.ceil(height / pitch - 0.001) * pitch : 0

/** Its width follows from where it stands on the page (`tab-layout.ts`). */
function drawTab(node: TabNode, place: object, context: InlineContext): VNode | VNode[] {
  const { nonPrinting, textFormat, direction } = context
  const { positional } = node
  const format = runFormat(node.format ?? {}, context)
  // A box of its own takes no lines over from its paragraph.
  const decoration = decorationStyle(mergeFormats<TextFormat>(textFormat, format))
  // Effects are taken out of the run's style and the decoration is spread after it, so the lines
  // come from the merge of paragraph and run formats above.
  const tab = h('span', {
    key: node.id,
    class: `${INLINE} ${INLINE}--tab${decoration['text-decoration'] ? ' is-lined' : ''}`,
    ...place,
    'data-qrn-kit-docx-positional-tab': positional?.alignment,
    'data-qrn-kit-docx-positional-tab-leader': positional?.leader,
    'data-word-tab-from-margin': positional?.relativeTo === 'margin' ? '' : undefined,
    'data-word-formatting-mark': nonPrinting.tabCharacters ? 'tab' : undefined,
    style: cssText({
      ...inlineRunStyle({ ...format, effects: undefined }, context.showsHidden, textFormat),
      ...decoration,
    }),
  })
  // The direction mark stands before the tab and carries no offsets; only the tab itself counts as
  // a place in the text.
  if (!direction) return tab
  const mark = `qrn-kit-docx-word-tab-direction${direction === 'rtl' ? ' is-rtl' : ''}`
  return [h('span', { key: `${node.id}-direction`, class: mark, contenteditable: 'false' }), tab]
}

function drawBreak(node: BreakNode, place: object, { nonPrinting, lines }: InlineContext): VNode | undefined {
  if (node.breakType === 'line') {
    const clear = node.clear === 'all' ? 'both' : node.clear === 'none' ? undefined : node.clear
    const line = h('br', { key: node.id, class: `${INLINE} ${classes.break}`, ...place, style: cssText({ clear }) })
    const mark = nonPrinting.paragraphMarks ? 'line-break' : undefined
    // A line without letters has the height of the element round its break.
    const height = lines.breakHeights?.get(node.id)
    // The wrapper exists only for a mark or a height. The places stay on the `br` in both cases.
    if (!mark && !height) return line
    const style = cssText({ 'line-height': height })
    return h('span', { key: node.id, 'data-word-formatting-mark': mark, style }, [line])
  }
  // Breaks of other types have an element only while paragraph marks are shown.
  if (!nonPrinting.paragraphMarks) return undefined
  const props = { key: node.id, class: `${INLINE} ${classes.break}`, ...place, contenteditable: 'false' }
  return h('span', { ...props, 'data-word-formatting-mark': `${node.breakType}-break` })
}

/** What a line without letters needs where the paragraph leaves the height of its lines to them. */
export const emptyLineHeight = ({ height, emptyHeight }: ParagraphLines): string | undefined =>
  height === emptyHeight ? undefined : emptyHeight

function drawNoteReference(
  node: FootnoteReferenceNode | EndnoteReferenceNode,
  place: object,
  { rendering, styles, showsHidden, textFormat, struck }: InlineContext,
): VNode {
  const id = node.type === 'footnoteReference' ? node.footnoteId : node.endnoteId
  // The character after the reference is its mark then.
  const label = node.customMarkFollows ? '' : (rendering.noteLabels.get(id) ?? '*')
  // Superscript is dropped and a size of the run's own is scaled by `NOTE_MARK_SCALE` instead. A
  // run without a size keeps none here, so nothing is scaled for it.
  const { superscript: _, fontSizePt, ...look } = node.format ?? {}
  const format = fontSizePt ? { ...look, fontSizePt: fontSizePt * NOTE_MARK_SCALE } : look
  const props = {
    key: node.id,
    class: `${INLINE} ${INLINE}--note-reference`,
    ...place,
    [marks.nodeId]: node.id,
    'data-word-note-id': id,
    contenteditable: 'false',
    style: styles && cssText(inlineRunStyle(format, showsHidden, textFormat)),
  }
  // `flat` makes siblings of the label whether `struckThrough` gives one child or a list.
  return h('span', props, [h(WordEdge), ...[struckThrough(label, struck)].flat(), h(WordEdge)])
}

function drawField(node: FieldNode, offset: number, context: InlineContext): VNode | undefined {
  const { rendering, showsHidden } = context
  // Neither of these fields draws its children, so anything inside them, floating objects
  // included, is left out as well.
  if (isTcField(node) || (isHiddenHyperlinkField(node) && !showsHidden)) return undefined
  const type = fieldTypeOf(node)
  const target = fieldLinkTarget(node)
  const length = context.length ?? inlineNodeLength(node)
  const props = {
    key: node.id,
    class: `${INLINE} ${INLINE}--field${rendering.showsControlFrames && (isFormText(node) || isFormList(node)) ? ' is-framed' : ''}`,
    [marks.fieldType]: type,
    'data-word-hyperlink': target,
    ...(target && linkRole(context)),
    ...placeOf(offset, length),
  }
  if (isFormSign(node)) {
    // The assertion relies on `isFormSign` accepting only nodes that have a `formField`.
    const { checkBox } = node.formField!
    // The size is in half points: 20 gives 10pt.
    const size = checkBox?.sizeHalfPoints ? `font-size:${checkBox.sizeHalfPoints / 2}pt` : undefined
    // A stored `checked` of false wins over a default of true; the default counts only where no
    // state is stored.
    const isChecked = checkBox?.checked ?? checkBox?.defaultChecked ?? false
    const box = { [marks.checkBox]: 'form-field', [marks.nodeId]: node.id, role: 'checkbox', 'aria-checked': isChecked }
    const sign = { ...props, ...(checkBox ? box : { [marks.nodeId]: node.id }), contenteditable: 'false', style: size }
    return h('span', sign, formSignText(node))
  }
  const text = rendering.fieldTexts.get(node.id)
  const result = isPageNumberField(node) ? { class: `${props.class} ${INLINE}--field-result` } : {}
  // The children are drawn even if `text` replaces them below, since the look is read from them.
  // Floating objects among them reach `context.floating` either way.
  const children = drawInlines(node.children, offset, target ? { ...context, isInLink: true } : context)
  if (text === undefined) return h('span', { ...props, ...result }, children)
  // The stored result may belong to pages of another time. Its look holds.
  const first = children.find(({ props: run }) => run?.class === TEXT_CLASS)
  const style: unknown = first?.props?.style
  return h('span', { ...props, ...result }, [
    h('span', { key: 'text', class: TEXT_CLASS, style: style as string }, struckThrough(text, context.struck)),
  ])
}

const REVISION_ROLES = { insert: 'insertion', delete: 'deletion', format: undefined } as const

/** Marks that stand in the place of deleted text. */
const DELETION_SIGNS: Readonly<Record<string, string>> = { caret: '^', pound: '#' }

function drawRevision(node: RevisionNode, offset: number, context: InlineContext): VNode | VNode[] | undefined {
  const { rendering } = context
  const kind = revisionKind(node)
  const { visible, mark, color, previous } = revisionVisibility(
    kind,
    node.author,
    rendering.revisionsView,
    rendering.review,
  )
  const isMarked = isMarkedView(rendering.revisionsView)
  const anchor = {
    key: node.id,
    class: `${INLINE} ${classes.revisionAnchor}`,
    [marks.revisionAnchorId]: node.revisionId,
  }
  if (!visible) {
    // A balloon or a bar beside the page points to where the text was.
    const isBeside = node.changeType === 'delete' && (isMarked || rendering.marksChangedLines)
    // The anchor is empty and has no offsets; it only marks the spot.
    return isBeside ? h('span', anchor) : undefined
  }
  const nodes = previous ? revisionChildrenForView(node, 'original') : node.children
  const isDeleted = node.changeType === 'delete'
  // With a sign, the deleted children aren't drawn at all, and the sign is passed on as an
  // attribute.
  const sign = isDeleted && mark ? DELETION_SIGNS[mark] : undefined
  const look = isMarked && mark && color ? revisionMarkStyle(mark, color) : {}
  // A strike line is handed down as `struck` for the texts to draw themselves, while this element
  // keeps only the colour. Other looks stay whole on this element. A revision that doesn't strike
  // leaves an outer `struck` in force for its content.
  const isStruck = look['text-decoration'] === 'line-through'
  const { color: letters, ...line } = look
  const children = sign
    ? []
    : drawInlines(nodes, offset, {
        ...context,
        // Places are those of the text that stays.
        ...(isDeleted && { length: 0, gaps: undefined, punctuation: undefined }),
        ...(isStruck && { struck: cssText(line) }),
        ...(isMarked &&
          mark &&
          kind !== 'format' && { changed: { 'data-word-changed-object': kind, style: cssText({ color: letters }) } }),
      })
  // In unmarked views the children join the paragraph directly, with an anchor round them only if
  // changed lines are marked.
  if (!isMarked) return rendering.marksChangedLines ? h('span', anchor, children) : children
  const props = {
    key: node.id,
    class: `${INLINE} ${classes.revision} ${classes.revision}-${node.changeType}`,
    [marks.revisionId]: node.revisionId,
    [marks.revisionMark]: mark ?? undefined,
    'data-revision-kind': kind,
    role: REVISION_ROLES[node.changeType],
    'data-revision-sign': sign,
    style: cssText(isStruck ? { color: letters } : { ...look, ...(look.color && lettersOfAll(nodes, context)) }),
  }
  return h('span', props, children)
}

/** Size and font of letters that differ from the paragraph's, all alike: the line under them is as theirs would be. */
function lettersOfAll(nodes: readonly InlineNode[], context: InlineContext): Declarations {
  // Texts at every depth count. Sizes of 12 and 12 give 12pt, while 12 and 14 give no size, so the
  // element keeps the inherited one.
  const formats: TextFormat[] = []
  walkNodes(nodes, (node) => {
    if (node.type === 'text') formats.push(runFormat(node.format, context))
  })
  const [first] = formats
  const areAlike = (key: 'fontFamily' | 'fontSizePt') => formats.every((format) => format[key] === first?.[key])
  return {
    ...(areAlike('fontFamily') && familyStyle(first?.fontFamily)),
    'font-size': first?.fontSizePt && areAlike('fontSizePt') ? pt(first.fontSizePt) : undefined,
    // The letters in it, or their paragraph, give the line its height.
    'line-height': '0',
  }
}

/**
 * Looks at direct children only, and gives an empty format when none is a text.
 */
const firstTextFormat = (nodes: readonly InlineNode[]): TextFormat =>
  nodes.find((node): node is TextNode => node.type === 'text')?.format ?? {}

function drawGroup(node: GroupNode, offset: number, context: InlineContext): VNode | VNode[] {
  const { contentControls, selectedContentControlId, showsControlFrames } = context.rendering
  // A group that names its control is looked up by that id alone; if no control has it, the group
  // is treated as having none. The search by node id serves groups without such a name.
  const control = node.contentControlId
    ? contentControls.find(({ id }) => id === node.contentControlId)
    : contentControls.find(({ inlineNodeId }) => inlineNodeId === node.id)
  const children = drawInlines(node.children, offset, context)
  const guide = node.phoneticGuide
  // A content control takes precedence: a group with both is drawn as the control, without its
  // guide.
  if (!control && guide) {
    const format = firstTextFormat(node.children)
    // The whole guide takes the font of its first run.
    const [letters] = fontRuns(guide.text, format, context.textFormat)
    const height = context.lines.guideHeightPx?.(format, guide.fontSizePt)
    const style = cssText({
      // The guide stands above the letters, which may be larger than those of the paragraph.
      ...(format.fontSizePt && { 'font-size': pt(format.fontSizePt), 'line-height': '0' }),
      '--qrn-kit-docx-guide-height': height === undefined ? undefined : px(height),
      '--qrn-kit-docx-guide-size': pt(guide.fontSizePt),
      '--qrn-kit-docx-guide-font': letters && expandFontFamilyStack(letters.family, letters.script),
    })
    return h(
      'span',
      { key: node.id, class: `${INLINE} ${INLINE}--phonetic`, 'data-word-guide': guide.text, style },
      children,
    )
  }
  if (!control) return children
  // Only these two locks are written to the element; for other values the attribute is left
  // undefined.
  const isLocked = control.lock === 'contentLocked' || control.lock === 'sdtContentLocked'
  const isSelected = control.id === selectedContentControlId ? ' is-selected' : ''
  const isFramed = showsControlFrames ? ' is-framed' : ''
  const props = {
    key: node.id,
    class: `${INLINE} ${INLINE}--content-control${isSelected}${isFramed}`,
    [marks.contentControlId]: control.id,
    [marks.contentControlLock]: isLocked ? control.lock : undefined,
    title: control.title,
    ...ownFrame(control.id, context.rendering),
    ...(isCheckBox(control) && { [marks.checkBox]: 'content-control' }),
  }
  return h('span', props, children)
}

/** As whoever shows the document wants it. */
function ownFrame(
  id: string,
  { contentControlPresentation: provider, showsControlFrames, exporting }: InlineContext['rendering'],
) {
  const presentation = provider?.presentation(id)
  // Without a presentation nothing is added, and the frame classes alone decide the look.
  if (!provider || !presentation) return {}
  const style = cssText(contentControlFrameStyle(presentation, provider.state(id), showsControlFrames, exporting))
  return { 'data-cc-custom': 'true', style }
}

/**
 * Either sign is enough: the type, or check box data on a control of another type.
 */
const isCheckBox = ({ type, checkBox }: ContentControl): boolean => type === 'checkBox' || checkBox !== undefined
