/*
 * Turns clicks and presses on the rendered pages into emitted events, by reading the classes and
 * data attributes around the event target. A click is tested in a fixed order: places beside
 * tables and equations, content controls, embedded objects, check boxes, then links and objects,
 * and last revisions and comments. Some steps end the chain and others let the same click go on,
 * so reordering them changes what one click does. No state is kept here between events; mode,
 * selection and document are read from the shared props each time.
 */
import { findInlineNode } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import { positionAtEquationEnd, positionAtTableEdge } from '../mapping/hit-mapping'
import { offsetInMathRun } from '../overlays/equation-caret'
import type { CanvasPorts, MathSlot } from '../canvas-props'
import { elementBehindText } from './behind-text'

/**
 * Each class counts only together with a node id, so a match can always be traced to a node of the
 * document.
 */
export const objectSelector = [
  classes.pictureFrame,
  classes.picture,
  classes.shape,
  classes.math,
  classes.drawing,
  classes.break,
]
  .map((name) => `.${name}[${marks.nodeId}]`)
  .join(',')
const MATH_RUN = `[${marks.mathRunId}]`

/**
 * A target can be a text node, which has no closest(), so its parent element stands in.
 */
const targetOf = ({ target }: Event): Element | undefined =>
  target instanceof Element ? target : target instanceof Node ? (target.parentElement ?? undefined) : undefined

export const objectAround = (element: Element | undefined): HTMLElement | undefined =>
  element?.closest<HTMLElement>(objectSelector) ?? undefined

/**
 * On the nearest link the data attribute wins over href, even when it is empty, because ?? falls
 * through only on null.
 */
function linkTargetOf(element: Element): string | undefined {
  const link = element.closest('[data-word-hyperlink], a[href]')
  return link?.getAttribute('data-word-hyperlink') ?? link?.getAttribute('href') ?? undefined
}

const OPENED = /^(?:https?|mailto|tel):/i

/**
 * A lone "#" names no bookmark. "#a%20b" gives "a b", while "#100%" cannot be decoded and is
 * returned raw as "100%".
 */
function bookmarkOf(target: string | undefined): string | undefined {
  if (!target?.startsWith('#') || target.length < 2) return undefined
  try {
    return decodeURIComponent(target.slice(1))
  } catch {
    return target.slice(1)
  }
}

export interface PointerRouterPorts extends CanvasPorts {
  /** Answers whether it took the click. */
  readonly checkBoxClick: (event: MouseEvent) => boolean
  /** Whether the pointer was pressed elsewhere than where it is now. */
  readonly isDragged: (x: number, y: number) => boolean
  readonly suppressDomSelection: () => void
}

export interface PointerRouter {
  /** Opens the link that was clicked, with Ctrl where text is edited. Answers whether there was one. */
  followLink(event: MouseEvent): boolean
  onClick(event: MouseEvent): void
  selectObjectFromClick(event: MouseEvent): void
  selectMathSlotFromEvent(event: MouseEvent): boolean
  /** Hands a press beside the letters to the selected object behind them. Answers whether there was one. */
  pressBehindText(event: PointerEvent): boolean
}

/** Decides what a click on the pages means, beside placing the caret. */
export function createPointerRouter(ports: PointerRouterPorts): PointerRouter {
  const { props, emit, suppressDomSelection } = ports
  // Asked anew for each event, so a change of mode takes effect without creating another router.
  const isReadonly = () => props.mode === 'readonly'

  // Adds the horizontal and vertical distances to each run's centre. For a run at left 100, top
  // 50, 20 wide and 10 high, a click at 130, 57 scores 20 + 2 = 22. On a tie the earlier run
  // stays, and an equation without runs gives undefined.
  function nearestRun(math: Element, { clientX, clientY }: MouseEvent): Element | undefined {
    let nearest: Element | undefined
    let least = Infinity
    for (const run of math.querySelectorAll(MATH_RUN)) {
      const { left, top, width, height } = run.getBoundingClientRect()
      const distance = Math.abs(clientX - left - width / 2) + Math.abs(clientY - top - height / 2)
      if (distance >= least) continue
      least = distance
      nearest = run
    }
    return nearest
  }

  function selectMathSlotFromEvent(event: MouseEvent): boolean {
    const target = targetOf(event)
    if (!props.equationsEnabled || !target) return false
    const math = target.closest(`.${classes.math}[${marks.nodeId}]`)
    const mathId = math?.getAttribute(marks.nodeId)
    if (!math || !mathId) return false
    const isSelected = props.selection?.kind === 'object' && props.selection.objectIds?.includes(mathId)
    // The first click on an unselected equation is refused here, so that the caller can select it
    // as an object. A double click, or a click once it is selected, goes on to a slot inside it.
    if (event.detail < 2 && !isSelected) return false
    const run = target.closest(MATH_RUN) ?? nearestRun(math, event)
    const runId = run?.getAttribute(marks.mathRunId)
    const blockId = math.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId)
    if (!run || !runId || !blockId) return false
    const slot: MathSlot = {
      mathId,
      blockId,
      runId,
      offset: offsetInMathRun(math, run, event.clientX),
    }
    suppressDomSelection()
    emit('mathSlotSelect', slot)
    return true
  }

  /** Who marks text ends beside an object, too. A press on a header leaves what was marked before. */
  const marksText = ({ shiftKey, clientX, clientY }: MouseEvent) =>
    getSelection()?.isCollapsed === false && (shiftKey || ports.isDragged(clientX, clientY))

  /** In an equation that is written in, clicks mean its own places. */
  const meansOwnPlace = (event: MouseEvent) =>
    targetOf(event)?.closest(`.${classes.math}`) != null &&
    (!!props.equationCaret || (props.equationsEnabled && props.selection?.kind === 'object'))
  // Double clicks, clicks inside an equation being written in and the end of a drag that marked
  // text are left alone. A shift-click still passes, since it extends the selection up to this
  // position.
  const positionBesideEquation = (event: MouseEvent) =>
    event.detail > 1 || meansOwnPlace(event) || (!event.shiftKey && marksText(event))
      ? undefined
      : positionAtEquationEnd(event)

  function followLink(event: MouseEvent): boolean {
    const target = targetOf(event)
    const link = target && (isReadonly() || event.ctrlKey || event.metaKey) ? linkTargetOf(target) : undefined
    const bookmark = bookmarkOf(link)
    // Web, mail and phone links open only on a real click, whereas a bookmark is followed on
    // whichever event type is passed in. Other targets answer false and keep the browser's
    // default.
    if (event.type === 'click' && link !== undefined && OPENED.test(link)) {
      window.open(link, '_blank', 'noopener,noreferrer')
    } else if (bookmark !== undefined) emit('hyperlinkNavigate', bookmark)
    else return false
    event.preventDefault()
    return true
  }

  function selectObjectFromClick(event: MouseEvent): void {
    const target = targetOf(event)
    // While editing, an equation slot comes before a link; in readonly mode the link is tried
    // first.
    if (!target || (!isReadonly() && selectMathSlotFromEvent(event))) return
    if (followLink(event)) return
    if (isReadonly() && !props.readonlyObjectSelection) return
    // Objects behind the text are looked up only for a single click that marked nothing, so double
    // clicks and drags stay with the text.
    const isClick = event.detail < 2 && !marksText(event)
    const object =
      objectAround(target) ?? (isClick ? objectAround(elementBehindText(event, objectSelector)) : undefined)
    if (!object) {
      if (isReadonly() && props.selection?.kind === 'object') emit('selectionChange', null)
      return
    }
    const nodeId = object.getAttribute(marks.nodeId)
    const blockId = object.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId)
    // The element must still have its node in the current document, otherwise nothing is selected.
    if (!nodeId || !blockId || !props.document || !findInlineNode(props.document, nodeId)) return
    suppressDomSelection()
    emit('objectSelect', nodeId, blockId, event)
  }

  return {
    pressBehindText(event) {
      const { selection } = props
      // Only an object that is already selected can be reached through the text; other presses
      // stay with the letters.
      const element =
        selection?.kind === 'object' && !isReadonly() ? elementBehindText(event, objectSelector) : undefined
      const nodeId = objectAround(element)?.getAttribute(marks.nodeId)
      if (!element || !nodeId || !selection?.objectIds?.includes(nodeId)) return false
      event.preventDefault()
      // The old event serves as the init of the new one, so coordinates, buttons and modifier keys
      // carry over.
      element.dispatchEvent(new PointerEvent('pointerdown', event))
      return true
    },
    selectMathSlotFromEvent,
    selectObjectFromClick,
    followLink,
    onClick(event) {
      const target = targetOf(event)
      // A note that is edited has a canvas of its own, which lies over this one.
      const overlay = target?.closest('[data-word-canvas-overlay]')
      // Skips the click only where the listening element contains the overlay. A canvas inside the
      // overlay does not contain it, and so handles its own clicks.
      if (!target || (overlay && event.currentTarget instanceof Node && event.currentTarget.contains(overlay))) return
      const beside = isReadonly() ? undefined : (positionAtTableEdge(ports, event) ?? positionBesideEquation(event))
      if (beside) {
        ports.host()?.focus({ preventScroll: true })
        // Within an equation the browser has a caret that takes no letters. The one that it finds instead is nobody's choice.
        suppressDomSelection()
        getSelection()?.removeAllRanges()
        // With Shift the existing anchor stays and only the focus moves. Otherwise, or without an
        // anchor, both ends meet and form a caret.
        const anchor = (event.shiftKey && props.selection?.anchor) || beside
        return emit('selectionChange', { kind: 'text', anchor, focus: beside })
      }
      const controlId = target.closest(`[${marks.contentControlId}]`)?.getAttribute(marks.contentControlId)
      // No return here: a check box or picture within the control must still get the same click.
      if (controlId) emit('contentControlSelect', controlId, event)
      if (target.closest(`[${marks.embeddedOpen}]`)) {
        event.preventDefault()
        event.stopPropagation()
        const id = target.closest(`[${marks.embeddedObject}][${marks.nodeId}]`)?.getAttribute(marks.nodeId)
        if (id) emit('embeddedObjectActivate', id)
        return
      }
      if (ports.checkBoxClick(event)) {
        event.preventDefault()
        // The browser puts a caret into the box that is selected.
        suppressDomSelection()
        return
      }
      // Whatever this selects or follows, a deleted revision and a comment around the target are
      // still reported afterwards.
      selectObjectFromClick(event)
      const revisionId = target.closest(`.${classes.revisionDelete}`)?.getAttribute(marks.revisionId)
      if (revisionId) {
        suppressDomSelection()
        emit('revisionActivate', revisionId)
      }
      const commentId = target.closest(`[${marks.commentId}]`)?.getAttribute(marks.commentId)
      if (commentId) emit('commentActivate', commentId)
    },
  }
}
