import { withFontLineMetrics, withHiddenText, withLayoutSettings } from '../layout'
import type { WordRendering } from './rendering'

/** Asks layout's rules with the settings of the drawn document, so that the page agrees with what was measured. */
export function withLayoutRules<Result>(rendering: WordRendering, step: () => Result): Result {
  // The epoch is read so that whoever asks is asked again when fonts have loaded.
  const { settings, tableStyles, fontLineMetrics, nonPrinting, fontEpoch: _ } = rendering
  return withLayoutSettings(
    settings,
    () => withFontLineMetrics(fontLineMetrics, () => withHiddenText(nonPrinting.hiddenText, step)),
    { tableStyles },
  )
}
