/*
 * Tells how much wider bold ideographs become where the face data names an advance for them, and
 * on which characters that was measured. Any other formatting that it checks for, such as italics
 * or scaling, rules the advance out.
 */
import type { TextFormat } from '@/word/model'
import type { FaceMetricsLookup } from './line-metrics'

export interface SyntheticBoldAdvance {
  readonly advancePt: number
  /** The ideographs that it was measured on; all when absent. */
  readonly verifiedHan?: ReadonlySet<string>
}

/** Ideographs without a bold face are drawn thicker, and wider by this. */
export function syntheticBoldHanAdvance(
  family: string | undefined,
  run: TextFormat,
  paragraph: TextFormat,
  faces: FaceMetricsLookup | undefined,
): SyntheticBoldAdvance | undefined {
  // `??` lets a run's explicit false or 0 override its paragraph.
  const isPlain =
    (run.bold ?? paragraph.bold) &&
    !(run.italic ?? paragraph.italic) &&
    !(run.hidden ?? paragraph.hidden) &&
    !(run.characterSpacingPt ?? paragraph.characterSpacingPt) &&
    !run.baselineOffsetPt &&
    !run.superscript &&
    !run.subscript &&
    (run.characterScalePercent ?? paragraph.characterScalePercent ?? 100) === 100
  if (!faces || !family || !isPlain) return undefined
  const { syntheticBoldHanAdvanceEm: em, syntheticBoldVerifiedHan: verifiedHan } = faces(family, 700, false) ?? {}
  if (!em) return undefined
  // An em of 0.02 at 12 points gives 0.24 points.
  return { advancePt: em * (run.fontSizePt ?? paragraph.fontSizePt ?? 10), ...(verifiedHan && { verifiedHan }) }
}
