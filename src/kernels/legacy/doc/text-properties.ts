/*
 * Applies one stored property to a text format in place. On/off properties go through a table and
 * may refer to the style's look; the others set one value or take it away. Callers pass the
 * style's look separately, because the format itself may have been changed by earlier properties.
 */
import type { TextFormat } from '../document/text-format'
import { colorFrom, oldShade, paletteColor, shadeFrom } from './colors'
import type { Property } from './properties'

const SWITCHES: Readonly<Record<number, keyof TextFormat>> = {
  0x0835: 'bold',
  0x0836: 'italic',
  0x0837: 'strike',
  0x0838: 'outline',
  0x0839: 'shadow',
  0x083a: 'smallCaps',
  0x083b: 'caps',
  0x083c: 'hidden',
  0x0854: 'imprint',
  0x0858: 'emboss',
  0x2a53: 'doubleStrike',
  0x085a: 'rightToLeft',
  0x085c: 'complexBold',
  0x085d: 'complexItalic',
}

/**
 * Numbers that aren't listed give undefined, which takes an underline away.
 */
const UNDERLINES: Readonly<Record<number, string>> = {
  1: 'single',
  2: 'words',
  3: 'double',
  4: 'dotted',
  6: 'thick',
  7: 'dash',
  9: 'dotDash',
  10: 'dotDotDash',
  11: 'wave',
  20: 'dottedHeavy',
  23: 'dashedHeavy',
  25: 'dashDotHeavy',
  26: 'dashDotDotHeavy',
  27: 'wavyHeavy',
  39: 'dashLong',
  43: 'wavyDouble',
  55: 'dashLongHeavy',
}

/** Changes a look. Switches may say "as in the style" or the opposite of that. */
export function changeText(format: TextFormat, { code, data, value, signed }: Property, style: TextFormat): void {
  const name = SWITCHES[code]
  if (name) {
    // Read from the style and not from `format`, so that "the opposite" gives the same result
    // however often it comes.
    const own = style[name] === true
    // 0x80 follows the style and 0x81 reverses it; other values are on unless they are 0. In a
    // bold style 0x81 gives not bold.
    const isOn = value === 0x80 ? own : value === 0x81 ? !own : value !== 0
    ;(format as unknown as Record<string, unknown>)[name] = isOn || undefined
    return
  }
  // Undefined removes the key, so a copy of this format spread over another doesn't wipe out a
  // value there.
  const set = <Name extends keyof TextFormat>(key: Name, to: TextFormat[Name] | undefined) => {
    if (to === undefined) delete format[key]
    else format[key] = to
  }
  switch (code) {
    case 0x2a3e:
      return set('underline', UNDERLINES[value])
    case 0x6877:
      return set('underlineColor', colorFrom(data))
    case 0x4a43:
      // A size of 0 falls back to 20, while the complex size below is removed by it.
      return set('size', value > 0 ? value : 20)
    case 0x4a4f:
      return set('font', value)
    case 0x4a50:
      return set('eastFont', value)
    case 0x4a5e:
      return set('complexFont', value)
    case 0x4a61:
      return set('complexSize', value || undefined)
    case 0x2a42:
      return set('color', paletteColor(value))
    case 0x6870:
      return set('color', colorFrom(data))
    case 0x2a0c:
      return set('highlight', paletteColor(value))
    case 0x2a48:
      // Values other than 1 and 2 put the text back on the line.
      return set('vertical', value === 1 ? 'superscript' : value === 2 ? 'subscript' : undefined)
    case 0x8840:
      return set('spacing', signed)
    case 0x4845:
      return set('position', signed)
    case 0x484b:
      return set('kerning', value)
    case 0x4852:
      return set('scale', value)
    case 0x4866:
      // Both shade codes write the same key, so the later one counts.
      return set('background', oldShade(value))
    case 0xca71:
      return set('background', shadeFrom(data))
    case 0x486d:
    case 0x4873:
      return set('language', value)
  }
}
