import type { PptxAnimation, PptxTimingNode } from '@/presentation/model'
import { escapeXml10Text } from '@/ooxml'
import { tag } from './markup'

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

const animated = (shape: string, name: string, duration: number, from: string, to: string) =>
  `<p:anim calcmode="lin" valueType="num">${common(shape, { dur: duration, fill: 'hold' }, [name]).replace('<p:cBhvr>', '<p:cBhvr additive="base">')}` +
  `<p:tavLst><p:tav tm="0"><p:val><p:strVal val="${from}"/></p:val></p:tav><p:tav tm="100000"><p:val><p:strVal val="${to}"/></p:val></p:tav></p:tavLst></p:anim>`

const filtered = (shape: string, duration: number, isOut: boolean, filter: string) =>
  `<p:animEffect transition="${isOut ? 'out' : 'in'}" filter="${filter}">${common(shape, { dur: duration })}</p:animEffect>`

const WIPES: Readonly<Record<number, string>> = { 1: 'up', 2: 'right', 4: 'down', 8: 'left' }

/** Effects that are one picture filter, by preset number. */
const FILTERS: Readonly<Record<number, string>> = {
  3: 'blinds(horizontal)',
  4: 'box(in)',
  5: 'checkerboard(across)',
  6: 'circle(in)',
  8: 'diamond(in)',
  9: 'dissolve',
  10: 'fade',
  13: 'plus(in)',
  14: 'randombar(horizontal)',
  16: 'barn(inVertical)',
  18: 'strips(downLeft)',
  21: 'wheel(1)',
}

/** The behaviours of an effect that was made here. */
export function behavioursXml(animation: PptxAnimation, shape: string): string {
  const { presetClass, presetId = 1, presetSubtype = 0, durationMs, children } = animation
  const duration = typeof durationMs === 'number' ? Math.round(durationMs) : 500
  if (children) return children.map((one) => nodeXml(one, shape)).join('')
  if (presetClass === 'emph') {
    const rotation = `<p:animRot by="21600000">${common(shape, { dur: duration, fill: 'hold' }, ['r'])}</p:animRot>`
    const scale =
      `<p:animScale>${common(shape, { dur: Math.max(1, Math.round(duration / 2)), autoRev: 1, fill: 'hold' })}` +
      `<p:by x="${presetId === 6 ? 150_000 : 105_000}" y="${presetId === 6 ? 150_000 : 105_000}"/></p:animScale>`
    return presetId === 8 ? rotation : scale
  }
  const isOut = presetClass === 'exit'
  const switched = isOut ? visibility(shape, 'hidden', Math.max(0, duration - 1)) : visibility(shape, 'visible', 0)
  const moved = () => {
    if (presetId === 1) return ''
    if (presetId === 2) {
      const x = presetSubtype & 8 ? '0-#ppt_w/2' : presetSubtype & 2 ? '1+#ppt_w/2' : '#ppt_x'
      const y = presetSubtype & 1 ? '0-#ppt_h/2' : presetSubtype & 4 ? '1+#ppt_h/2' : '#ppt_y'
      const way = (from: string, to: string): [string, string] => (isOut ? [to, from] : [from, to])
      return (
        animated(shape, 'ppt_x', duration, ...way(x, '#ppt_x')) +
        animated(shape, 'ppt_y', duration, ...way(y, '#ppt_y'))
      )
    }
    if (presetId === 23) {
      const way = (name: string): [string, string] => (isOut ? [`#${name}`, '0'] : ['0', `#${name}`])
      return animated(shape, 'ppt_w', duration, ...way('ppt_w')) + animated(shape, 'ppt_h', duration, ...way('ppt_h'))
    }
    const filter = presetId === 22 ? `wipe(${WIPES[presetSubtype] ?? 'down'})` : (FILTERS[presetId] ?? 'fade')
    return filtered(shape, duration, isOut, filter)
  }
  return isOut ? moved() + switched : switched + moved()
}

/** Markup that was kept as records; what was aimed at the old shape is aimed at this one. */
function nodeXml({ name, attributes = {}, children = [], text = '' }: PptxTimingNode, shape: string): string {
  const own = name === 'p:spTgt' ? { ...attributes, spid: shape } : attributes
  return tag(name, own, escapeXml10Text(text) + children.map((one) => nodeXml(one, shape)).join(''))
}
