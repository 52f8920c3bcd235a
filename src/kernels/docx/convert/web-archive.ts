import { decodeBase64, toDataUrl } from '@/ooxml'
import { decodeLeniently, normalizeEncodingName } from '@/text/encodings'
import { decodeHtml } from './html-tree'

/** A page, picture or the like in a web archive. */
interface ArchivedFile {
  readonly type: string
  readonly charset: string | undefined
  /** Where it was found, and what pages of the archive may call it instead. */
  readonly location: string | undefined
  readonly id: string | undefined
  readonly bytes: Uint8Array
}

/** Archives inside archives go no deeper than this. */
const MOST_NESTED = 4

/** Each byte as a letter, so that texts and pictures can be cut out of the same archive. */
function lettersOf(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += 8192)
    text += String.fromCharCode(...bytes.subarray(start, start + 8192))
  return text
}

const bytesOf = (letters: string): Uint8Array => Uint8Array.from(letters, (letter) => letter.charCodeAt(0))

function decoded(body: string, encoding: string): Uint8Array {
  if (encoding === 'base64') return decodeBase64(body.replaceAll(/[^A-Za-z0-9+/=]/g, ''))
  if (encoding !== 'quoted-printable') return bytesOf(body)
  const joined = body.replaceAll(/=[ \t]*\r?\n/g, '')
  return bytesOf(joined.replaceAll(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16))))
}

function filesIn(message: string, depth = 0): ArchivedFile[] {
  const end = /\r?\n\r?\n/.exec(message)
  const head = message.slice(0, end?.index ?? message.length).replaceAll(/\r?\n[ \t]+/g, ' ')
  const body = end ? message.slice(end.index + end[0].length) : ''
  const header = (name: string) => new RegExp(`^${name}:[ \\t]*(.*?)[ \\t]*$`, 'im').exec(head)?.[1]
  const kind = header('Content-Type') ?? 'text/plain'
  const parameter = (name: string) => new RegExp(`;\\s*${name}\\s*=\\s*(?:"([^"]*)"|([^;\\s]*))`, 'i').exec(kind)
  const [, quoted, plain] = parameter('boundary') ?? []
  const boundary = quoted ?? plain
  if (/^multipart\//i.test(kind) && boundary && depth < MOST_NESTED) {
    const [, ...parts] = `\n${body}`.split(`\n--${boundary}`)
    return parts.flatMap((part) => (part.startsWith('--') ? [] : filesIn(part.replace(/^[ \t]*\r?\n/, ''), depth + 1)))
  }
  const [, quotedSet, plainSet] = parameter('charset') ?? []
  return [
    {
      type: /^[^;\s]*/.exec(kind)![0].toLowerCase(),
      charset: quotedSet ?? plainSet,
      location: header('Content-Location'),
      id: header('Content-ID')?.replaceAll(/^<|>$/g, ''),
      bytes: decoded(body, header('Content-Transfer-Encoding')?.toLowerCase() ?? ''),
    },
  ]
}

function textOf({ bytes, charset }: ArchivedFile): string {
  try {
    return charset === undefined ? decodeHtml(bytes) : decodeLeniently(bytes, normalizeEncodingName(charset))
  } catch {
    // A name that nobody knows says nothing.
    return decodeHtml(bytes)
  }
}

/** The page of a web archive, with its pictures in it; nothing where there is none. */
export function webArchivePage(archive: Uint8Array): string | undefined {
  const files = filesIn(lettersOf(archive))
  const page = files.find(({ type }) => type === 'text/html')
  if (!page) return undefined
  const pictureAt = (address: string) =>
    files.find(({ type, id, location }) => {
      if (!type.startsWith('image/')) return false
      return address === `cid:${id}` || address === location || location?.endsWith(`/${address}`) === true
    })
  return textOf(page).replaceAll(/(\ssrc\s*=\s*)(["']?)([^"'\s>]+)\2/gi, (whole, start: string, _, address: string) => {
    const picture = pictureAt(address)
    return picture ? `${start}"${toDataUrl(picture.bytes, picture.type)}"` : whole
  })
}
