/*
 * Turns places in a colour field into hex colours and back, and reads and collects the colours of
 * notes. A place is blended from the hue and shade tables into unrounded channels, which become
 * text on the way out. The way back compares a colour with a lattice of sampled places, built at
 * the first search and shared by later ones. Typed and stored colours pass through one normal
 * form, so that equal colours compare as equal text.
 */
import { type NotebookPage, visibleElements } from '../model'

/** 12 colours a row. */
export const NOTE_COLOR_GRID: readonly string[] = `
ffffff ebebeb d6d6d6 c2c2c2 adadad 999999 858585 707070 5c5c5c 474747 333333 000000
00374a 011d57 11053b 2e063d 3c071b 5c0701 5a1c00 583300 563d00 666100 4f5504 263e0f
004d65 012f7b 1a0a52 450d59 551029 831100 7b2900 7a4a00 785800 8d8602 6f760a 38571a
016e8f 0042a9 2c0977 61187c 791a3d b51a00 ad3e00 a96800 a67b01 c4bc00 9ba50e 4e7a27
008cb4 0056d6 371a94 7a219e 99244f e22400 da5100 d38301 d19d01 f5ec00 c3d117 669d34
00a1d8 0061fe 4d22b2 982abc b92d5d ff4015 ff6a00 ffab01 fdc700 fefb41 d9ec37 76bb40
01c7fc 3a87fe 5e30eb be38f3 e63b7a ff6250 ff8648 feb43f fecb3e fff76b e4ef65 96d35f
52d6fc 74a7ff 864ffe d357fe ee719e ff8c82 ffa57d ffc777 ffd977 fff994 eaf28f b1dd8b
93e3fd a7c6ff b18cfe e292fe f4a4c0 ffb5af ffc5ab ffd9a8 fee4a8 fffbb9 f2f7b7 cde8b5
cbf0ff d3e2ff d9c9fe efcaff f9d3e0 ffdbd8 ffe2d6 ffecd4 fff2d5 fefcdd f7fadb dfeed4`
  .trim()
  .split(/\s+/)
  .map((digits) => `#${digits}`)

/** From the top of the field to its bottom. */
export const SPECTRUM_HUES: readonly string[] = `
ff0000 ff0800 ff1e00 ff4100 ff7000 ffa500 ffd500 fff600 ffff00 f1ff00 ccff00 9aff00 66ff00 39ff00 18ff00 06ff00 00ff00
00ff07 00ff1b 00ff3d 00ff6b 00ff9f 00ffd1 00fff3 00ffff 00f3ff 00d1ff 009fff 006bff 003dff 001bff 0007ff 0000ff 0600ff
1800ff 3900ff 6600ff 9a00ff cc00ff f100ff ff00ff ff00f6 ff00d5 ff00a5 ff0070 ff0041 ff001e ff0008 ff0001`
  .trim()
  .split(/\s+/)
  .map((digits) => `#${digits}`)

/** From the left edge to the right one: how much white, then how much black is in the hue. */
export const SPECTRUM_SHADES = [
  1, 0.9804, 0.949, 0.9098, 0.8588, 0.8039, 0.7412, 0.6706, 0.6, 0.5216, 0.4392, 0.3529, 0.2667, 0.1843, 0.1059, 0.0392,
  0, 0.0196, 0.051, 0.0902, 0.1412, 0.1961, 0.2588, 0.3294, 0.4, 0.4784, 0.5608, 0.6471, 0.7333, 0.8157, 0.8941, 0.9608,
  1,
]

export type Channels = readonly [number, number, number]

/**
 * Needs "#" and six digits. A shorter form such as "#fa0" gives NaN for its last channel, so
 * normalize first.
 */
export const channelsOf = (color: string): Channels =>
  [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16)) as unknown as Channels

/**
 * Takes fractions and values out of range: each is rounded, then held within 0 to 255.
 */
export const colorOf = (channels: readonly number[]): string =>
  `#${channels
    .map((value) =>
      Math.max(0, Math.min(255, Math.round(value)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`

/** "#" and six small digits; nothing for what is no colour. */
export function normalizeNoteColor(text: string): string | undefined {
  const digits = text.trim().replace(/^#/, '').toLowerCase()
  if (/^[0-9a-f]{6}$/.test(digits)) return `#${digits}`
  // Three digits are doubled one by one: "FA0" becomes "#ffaa00".
  return /^[0-9a-f]{3}$/.test(digits) ? `#${[...digits].map((digit) => digit + digit).join('')}` : undefined
}

const hueChannels = SPECTRUM_HUES.map(channelsOf)

function spectrumChannels(x: number, y: number): Channels {
  // 49 hues leave 48 gaps, and 33 shades leave 32.
  const along = Math.max(0, Math.min(1, y)) * 48
  // Capped at the last gap, so that y = 1 blends fully to the last hue and `hue + 1` stays in the
  // table.
  const hue = Math.min(47, Math.floor(along))
  const across = Math.max(0, Math.min(1, x)) * 32
  const shade = Math.min(31, Math.floor(across))
  const [from, to] = [SPECTRUM_SHADES[shade]!, SPECTRUM_SHADES[shade + 1]!]
  const weight = from + (to - from) * (across - shade)
  return hueChannels[hue]!.map((value, channel) => {
    const pure = value + (hueChannels[hue + 1]![channel]! - value) * (along - hue)
    // Both halves meet at weight 0, the pure hue. For x = 0.25 and y = 0.25, hue 12 (#66ff00) with
    // 0.6 white gives #c2ff99.
    return x <= 0.5 ? pure + (255 - pure) * weight : pure * (1 - weight)
  }) as unknown as Channels
}

/** White at the left, the pure hue in the middle, black at the right; both from 0 to 1. */
export const spectrumColorAt = (x: number, y: number): string => colorOf(spectrumChannels(x, y))

let lattice: readonly { readonly x: number; readonly y: number; readonly channels: Channels }[] | undefined

export function nearestSpectrumPosition(color: string): { x: number; y: number } {
  // 65 places across and 97 down: each table entry and the middle of each gap.
  lattice ??= Array.from({ length: 97 * 65 }, (_, index) => {
    const [x, y] = [(index % 65) / 64, Math.floor(index / 65) / 96]
    return { x, y, channels: spectrumChannels(x, y) }
  })
  const wanted = channelsOf(color)
  let best = { x: 0, y: 0 }
  let least = Infinity
  for (const { x, y, channels } of lattice) {
    const distance = channels.reduce((sum, value, channel) => sum + (value - wanted[channel]!) ** 2, 0)
    // The first of equals wins, so white, which fills the whole left edge, is found at the top
    // left. NaN is never less, so an unreadable colour ends there too.
    if (distance < least) {
      least = distance
      best = { x, y }
    }
  }
  return best
}

/** The colours that show on a page, in the order of their first use. */
export function documentColors(page?: NotebookPage): string[] {
  if (!page) return []
  const colors = visibleElements(page).flatMap((element) => {
    if (element.kind === 'image') return []
    // Negated so that an opacity of NaN also counts as unseen.
    const isEmpty = element.kind === 'text' ? !element.text.trim() : !(element.opacity > 0)
    return isEmpty ? [] : [normalizeNoteColor(element.color) ?? []].flat()
  })
  // A set keeps the order of insertion.
  return [...new Set(colors)]
}
