/** Windows code pages by their number, as older office formats name the encoding of their texts. */
const CODE_PAGES: Readonly<Record<number, string>> = {
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
  1200: 'utf-16le',
  1250: 'windows-1250',
  1251: 'windows-1251',
  1253: 'windows-1253',
  1254: 'windows-1254',
  1255: 'windows-1255',
  1256: 'windows-1256',
  1257: 'windows-1257',
  1258: 'windows-1258',
  10000: 'macintosh',
  20936: 'gb2312',
  54936: 'gb18030',
  65001: 'utf-8',
}

export interface BytesDecoder {
  decode(bytes: Uint8Array): string
}

/** The decoder of a code page; that of Western Windows where the number isn't known. */
export function codePageDecoder(codePage: number): BytesDecoder {
  const encoding = CODE_PAGES[codePage]
  if (!encoding) return windows1252TextDecoder()
  try {
    return new TextDecoder(encoding)
  } catch {
    // Some platforms know the Western encodings only.
    return windows1252TextDecoder()
  }
}

const WINDOWS_1252 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'
let westernDecoder: BytesDecoder | undefined

/** One decoder for all. Node gives control characters for the bytes 80h to 9Fh: those are put right. */
export function windows1252TextDecoder(): BytesDecoder {
  if (westernDecoder) return westernDecoder
  const decoder = new TextDecoder('windows-1252')
  const isRight = decoder.decode(new Uint8Array([0x80])) === '€'
  westernDecoder = isRight
    ? decoder
    : {
        decode: (bytes) =>
          decoder.decode(bytes).replace(/[\x80-\x9f]/g, (control) => WINDOWS_1252[control.charCodeAt(0) - 0x80]!),
      }
  return westernDecoder
}
