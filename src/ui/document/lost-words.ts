const TOGETHER = 10_000

/**
 * For notices of words that didn't get into a shared document. Those that come within ten seconds are told together: one
 * notice takes the place of another before anybody could read it.
 */
export function tellingTogether<Loss>(tell: (losses: readonly Loss[]) => void): (loss: Loss) => void {
  let losses: readonly Loss[] = []
  let time = 0
  return (loss) => {
    const now = performance.now()
    losses = now - time < TOGETHER ? [...losses, loss] : [loss]
    time = now
    tell(losses)
  }
}

/** Several texts where one stands in quotation marks. */
export const quotedTogether = (texts: readonly string[]): string => texts.join('” · “')
