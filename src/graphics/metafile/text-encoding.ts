import type { MetafileCommand } from './command'

/** The encoding of each character set that fonts name; all others are western. */
const ENCODINGS: Readonly<Record<number, string>> = {
  77: 'macintosh',
  128: 'shift_jis',
  129: 'euc-kr',
  130: 'euc-kr',
  134: 'gbk',
  136: 'big5',
  161: 'windows-1253',
  162: 'windows-1254',
  163: 'windows-1258',
  177: 'windows-1255',
  178: 'windows-1256',
  186: 'windows-1257',
  204: 'windows-1251',
  222: 'windows-874',
  238: 'windows-1250',
}
const WESTERN = 'windows-1252'

export const encodingOfCharset = (charset: number): string => ENCODINGS[charset] ?? WESTERN

/** Follows the fonts of a picture: 8-bit text has the encoding of the one in use, unless the caller knows better. */
export class TextEncoding {
  private readonly fonts = new Map<number, string>()
  private readonly saved: string[] = []
  private current = WESTERN

  constructor(private readonly given: string | undefined) {}

  get charset(): string {
    return this.given ?? this.current
  }

  note(command: MetafileCommand | undefined): void {
    if (command?.kind === 'create-object') {
      const { handle, object } = command
      if (object.kind === 'font') this.fonts.set(handle, encodingOfCharset(object.charset))
      else this.fonts.delete(handle)
    } else if (command?.kind === 'select-object') this.current = this.fonts.get(command.handle) ?? this.current
    else if (command?.kind === 'save') this.saved.push(this.current)
    else if (command?.kind === 'restore') {
      const { relative } = command
      const at = relative < 0 ? this.saved.length + relative : relative - 1
      this.current = this.saved[at] ?? this.current
      this.saved.length = Math.max(0, Math.min(this.saved.length, at))
    }
  }
}

const isDouble = (encoding: string, byte: number): boolean =>
  encoding === 'shift_jis'
    ? (byte >= 0x81 && byte <= 0x9f) || (byte >= 0xe0 && byte <= 0xfc)
    : /^(?:gbk|big5|euc-kr)$/.test(encoding) && byte >= 0x81 && byte <= 0xfe

/** Advances are given for each byte; characters of two bytes take both. */
export function advancesOfCharacters(bytes: Uint8Array, dx: readonly number[], encoding: string): readonly number[] {
  if (!/^(?:shift_jis|gbk|big5|euc-kr)$/.test(encoding) || dx.length < bytes.length) return dx
  const advances: number[] = []
  for (let at = 0; at < bytes.length; at++) {
    const isPair = at + 1 < bytes.length && isDouble(encoding, bytes[at]!)
    advances.push(isPair ? dx[at]! + dx[at + 1]! : dx[at]!)
    if (isPair) at++
  }
  return advances
}
