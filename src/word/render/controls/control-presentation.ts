/*
 * Works out the CSS variables for a content control's frame from what the application wants and
 * the state that the control is in. Visibility decides whether the frame has width and background;
 * the layers decide how it looks.
 */
import type { Declarations } from '../declarations'
import { px } from '../declarations'

export interface FrameLayer {
  readonly color?: string
  readonly widthPx?: number
  readonly lineStyle?: 'solid' | 'dashed' | 'dotted'
  readonly background?: string
  readonly radiusPx?: number
}

/** How the application that shows the document wants a content control to look. */
export interface ContentControlPresentation {
  readonly enabled?: boolean
  readonly frame?: {
    readonly visibility?: 'always' | 'interaction' | 'never'
    readonly idle?: FrameLayer
    readonly ancestor?: FrameLayer
    readonly hovered?: FrameLayer
    readonly active?: FrameLayer
  }
}

export interface ContentControlState {
  readonly active: boolean
  readonly hovered: boolean
  readonly focused: boolean
  /** A control inside of this one is active. */
  readonly ancestorOfActive: boolean
}

/** Answers for single controls; reads of it are tracked. Without one, controls have a plain frame with their name. */
export interface ContentControlPresentationProvider {
  presentation(controlId: string): ContentControlPresentation | undefined
  state(controlId: string): ContentControlState
}

/**
 * Focus has no layer of its own: it only brings the frame out, with the look of the other layers.
 */
const isInteracting = (state: ContentControlState): boolean =>
  state.active || state.hovered || state.focused || state.ancestorOfActive

export function contentControlFrameStyle(
  { enabled = true, frame = {} }: ContentControlPresentation,
  state: ContentControlState,
  always: boolean,
  exporting = false,
): Declarations {
  // A visibility that the application names wins over `always`.
  const visibility = frame.visibility ?? (always ? 'always' : 'interaction')
  const isShown =
    !exporting && enabled && (visibility === 'always' || (visibility === 'interaction' && isInteracting(state)))
  // Later layers win, property by property: when hovered and active both name a colour, active's
  // is taken, but a width that only hovered names stays.
  const { color, widthPx, lineStyle, background, radiusPx } = {
    color: '#185abd',
    widthPx: 1,
    lineStyle: 'solid',
    background: 'transparent',
    radiusPx: 0,
    ...frame.idle,
    ...(state.ancestorOfActive && frame.ancestor),
    ...(state.hovered && frame.hovered),
    ...(state.active && frame.active),
  }
  // The last variable tells whether a frame may show at all, not whether it does now: an idle
  // control with `interaction` has a width of 0px and still '1' there. Exporting doesn't change it
  // either.
  return {
    '--qrn-kit-cc-color': color,
    '--qrn-kit-cc-width': isShown ? px(widthPx) : '0px',
    '--qrn-kit-cc-line': lineStyle,
    '--qrn-kit-cc-background': isShown ? background : 'transparent',
    '--qrn-kit-cc-radius': px(radiusPx),
    '--qrn-kit-cc-visible': !enabled || visibility === 'never' ? '0' : '1',
  }
}
