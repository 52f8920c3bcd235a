/*
 * Turns an animation record into the markup of its behaviours, aimed at one shape number. A record
 * that still has its children is written from them; any other gets markup built from its effect: a
 * motion out of the table, a filter, or no change besides visibility. Entrances and exits share
 * the same motions, run in opposite directions.
 */
import {
  animationEffectOf,
  animationPlayedBy,
  type MotionEffect,
  type PptxAnimation,
  type PptxTimingNode,
} from '@/presentation/model'
import { escapeXml10Text, tag } from '@/ooxml'

/** Times get their numbers when the whole timeline stands. */
const time = (attributes: Readonly<Record<string, string | number | undefined>>, conditions = '') =>
  tag('p:cTn', { id: 0, ...attributes }, conditions)

const common = (
  shape: string,
  attributes: Readonly<Record<string, string | number | undefined>>,
  names: readonly string[] = [],
) =>
  `<p:cBhvr>${time(attributes)}<p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl>` +
  `${names.length > 0 ? `<p:attrNameLst>${names.map((name) => `<p:attrName>${name}</p:attrName>`).join('')}</p:attrNameLst>` : ''}</p:cBhvr>`

const visibility = (shape: string, value: 'visible' | 'hidden', delay: number) =>
  `<p:set><p:cBhvr>${time({ dur: 1, fill: 'hold' }, `<p:stCondLst><p:cond delay="${delay}"/></p:stCondLst>`)}` +
  `<p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl><p:attrNameLst><p:attrName>style.visibility</p:attrName></p:attrNameLst></p:cBhvr>` +
  `<p:to><p:strVal val="${value}"/></p:to></p:set>`

/**
 * `additive` gets in by replacing the opening tag that `common` writes, so a change to that tag
 * there would silently lose it here. The two `tm` values are the start and the end of the
 * duration, in thousandths of a percent.
 */
const animated = (shape: string, name: string, duration: number, from: string, to: string) =>
  `<p:anim calcmode="lin" valueType="num">${common(shape, { dur: duration, fill: 'hold' }, [name]).replace('<p:cBhvr>', '<p:cBhvr additive="base">')}` +
  `<p:tavLst><p:tav tm="0"><p:val><p:strVal val="${from}"/></p:val></p:tav><p:tav tm="100000"><p:val><p:strVal val="${to}"/></p:val></p:tav></p:tavLst></p:anim>`

const filtered = (shape: string, duration: number, isOut: boolean, filter: string) =>
  `<p:animEffect transition="${isOut ? 'out' : 'in'}" filter="${filter}">${common(shape, { dur: duration })}</p:animEffect>`

interface Motion {
  readonly animation: PptxAnimation
  readonly shape: string
  readonly duration: number
  readonly subtype: number
  /** From where it is hidden to where it stands, or the way back. */
  readonly way: (hidden: string, shown: string) => readonly [from: string, to: string]
}

function grown(
  shape: string,
  times: Readonly<Record<string, number>>,
  { scaleX, scaleY }: PptxAnimation,
  usual: number,
): string {
  // An axis without a scale takes the other's, and `usual` counts only if both are missing. A
  // `scaleX` of 2 alone gives 200000 for both; a pulse without scales gives 105000.
  const [x, y] = [scaleX ?? scaleY ?? usual, scaleY ?? scaleX ?? usual].map((scale) => Math.round(scale * 100_000))
  return `<p:animScale>${common(shape, { ...times, fill: 'hold' })}<p:by x="${x}" y="${y}"/></p:animScale>`
}

const MOTIONS: Readonly<Record<MotionEffect, (motion: Motion) => string>> = {
  appear: () => '',
  fly({ shape, duration, subtype, way }) {
    // The subtype is a set of bits, tested for each axis by itself: 8 is left, 2 right, 1 top and
    // 4 bottom. So 9 comes from the top left corner, and with 0 both axes stay where the shape
    // stands.
    const x = subtype & 8 ? '0-#ppt_w/2' : subtype & 2 ? '1+#ppt_w/2' : '#ppt_x'
    const y = subtype & 1 ? '0-#ppt_h/2' : subtype & 4 ? '1+#ppt_h/2' : '#ppt_y'
    return (
      animated(shape, 'ppt_x', duration, ...way(x, '#ppt_x')) + animated(shape, 'ppt_y', duration, ...way(y, '#ppt_y'))
    )
  },
  zoom: ({ shape, duration, way }) =>
    animated(shape, 'ppt_w', duration, ...way('0', '#ppt_w')) +
    animated(shape, 'ppt_h', duration, ...way('0', '#ppt_h')),
  // Angles are in 60,000ths of a degree: 90 becomes 5400000.
  spin: ({ shape, duration, animation: { rotationBy = 360 } }) =>
    `<p:animRot by="${Math.round(rotationBy * 60_000)}">${common(shape, { dur: duration, fill: 'hold' }, ['r'])}</p:animRot>`,
  // It grows for half the time and `autoRev` plays the way back, so 500 ms are 250 each way. The
  // half is kept at 1 ms or more.
  pulse: ({ shape, duration, animation }) =>
    grown(shape, { dur: Math.max(1, Math.round(duration / 2)), autoRev: 1 }, animation, 1.05),
  growshrink: ({ shape, duration, animation }) => grown(shape, { dur: duration }, animation, 1.5),
}

/** The behaviours of an effect that was made here. */
export function behavioursXml(animation: PptxAnimation, shape: string): string {
  const { presetClass, presetSubtype: subtype = 0, durationMs, children } = animation
  // An empty list counts as kept, too, and gives no markup at all.
  if (children) return children.map((one) => nodeXml(one, shape)).join('')
  const duration = typeof durationMs === 'number' ? Math.round(durationMs) : 500
  const isOut = presetClass === 'exit'
  // One that a file had without any behaviours only lets its object come or go.
  const playedBy = animationPlayedBy(animation)
  const changes =
    playedBy === 'motion'
      ? MOTIONS[animationEffectOf(animation) as MotionEffect]({
          animation,
          shape,
          duration,
          subtype,
          way: (hidden, shown) => (isOut ? [shown, hidden] : [hidden, shown]),
        })
      : playedBy === undefined
        ? ''
        : filtered(shape, duration, isOut, playedBy)
  if (presetClass === 'emph') return changes
  // An entrance is made visible at once, as its motion could not be seen otherwise. An exit is
  // hidden 1 ms before its end: 500 ms give a delay of 499.
  return isOut
    ? changes + visibility(shape, 'hidden', Math.max(0, duration - 1))
    : visibility(shape, 'visible', 0) + changes
}

/** Markup that was kept as records; what was aimed at the old shape is aimed at this one. */
function nodeXml({ name, attributes = {}, children = [], text = '' }: PptxTimingNode, shape: string): string {
  const own = name === 'p:spTgt' ? { ...attributes, spid: shape } : attributes
  return tag(name, own, escapeXml10Text(text) + children.map((one) => nodeXml(one, shape)).join(''))
}
