import { SLICE_MS, yieldToPage } from '@/core/artifacts'

type StepRequest =
  | { readonly op: 'beginNext' }
  | { readonly op: 'carryOn'; readonly call: number; readonly milliseconds: number }

export interface CarryOnOptions {
  readonly signal?: AbortSignal
  /** Told which share of the work is done, where the kernel knows. */
  readonly onProgress?: (share: number) => void
  /** How many milliseconds each part may take. */
  readonly slice?: () => number
}

/**
 * Makes a kernel call in parts, between which the page lives on. A kernel whose opening was given up must be closed: it
 * stands in the middle of its work.
 */
export async function carryOn<Answer>(
  request: (request: StepRequest) => unknown,
  call: () => unknown,
  { signal, onProgress, slice = () => SLICE_MS }: CarryOnOptions = {},
): Promise<Answer> {
  const begun = request({ op: 'beginNext' }) as { readonly call: number }
  call()
  for (;;) {
    const state = request({ op: 'carryOn', ...begun, milliseconds: slice() }) as { answer?: Answer; progress?: number }
    if (state.answer !== undefined) return state.answer
    if (state.progress !== undefined) onProgress?.(state.progress)
    await yieldToPage(signal)
  }
}
