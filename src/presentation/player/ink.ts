import type { ShowTool } from './keys'

export interface InkStroke {
  readonly tool: 'pen' | 'highlighter'
  /** In pixels of the slide: "x,y x,y …". */
  readonly points: string
}

export const INK: Readonly<Record<InkStroke['tool'], Readonly<Record<string, string | number>>>> = {
  pen: { stroke: '#e74856', 'stroke-width': 4 },
  highlighter: { stroke: '#fff200', 'stroke-width': 22, opacity: 0.42 },
}

export const drawsInk = (tool: ShowTool): tool is InkStroke['tool'] => tool === 'pen' || tool === 'highlighter'

type Pointer = Pick<PointerEvent, 'pointerId' | 'pointerType'>

/** Tells who draws: one pointer at a time, and no hand that rests beside a pen. */
export class DrawingPointer {
  private id: number | undefined
  private hasPen = false

  /** Pens are seen before they touch the slide. */
  notice({ pointerType }: Pointer): void {
    this.hasPen ||= pointerType === 'pen'
  }

  /** Whether the press begins a stroke. A pen takes over from the hand that came down first. */
  begins(press: Pointer): boolean {
    this.notice(press)
    const isPen = press.pointerType === 'pen'
    if (!isPen && (this.id !== undefined || (this.hasPen && press.pointerType === 'touch'))) return false
    this.id = press.pointerId
    return true
  }

  isDrawing({ pointerId }: Pointer): boolean {
    return pointerId === this.id
  }

  end(): void {
    this.id = undefined
  }
}

export interface SlidePoint {
  readonly x: number
  readonly y: number
}

/** Where a pointer is on the slide, whose frame has been scaled to the screen. */
export function slidePoint(
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
  frame: { readonly left: number; readonly top: number; readonly width: number; readonly height: number },
  size: { readonly width: number; readonly height: number },
): SlidePoint | undefined {
  if (!(frame.width > 0 && frame.height > 0)) return undefined
  const within = (value: number, length: number) => Math.round(Math.max(0, Math.min(length, value)) * 10) / 10
  return {
    x: within(((clientX - frame.left) / frame.width) * size.width, size.width),
    y: within(((clientY - frame.top) / frame.height) * size.height, size.height),
  }
}
