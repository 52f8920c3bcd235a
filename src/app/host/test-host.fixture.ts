import type { NativeHost } from '@/core/host'

export interface TestHostOptions {
  /** Answers come through promises, as from the newer shells. */
  readonly later?: boolean
  /** Methods that an older shell lacks. */
  readonly lacks?: readonly (keyof NativeHost)[]
  /** What goes wrong, and at which call of the method (the first unless given). */
  readonly fault?: {
    readonly method: keyof NativeHost
    readonly call?: number
    /** It answers that it can't, it fails, or it never answers. */
    readonly kind: 'refuse' | 'throw' | 'silent'
  }
  /** How often `takeFileResult` has nothing yet. */
  readonly undecided?: number
  /** What the person chooses in the system's panel. */
  readonly status?: string
  /** Files on the device. */
  readonly files?: Readonly<Record<string, Uint8Array>>
  /** Documents that the system passes in, by id. */
  readonly documents?: Readonly<Record<string, Uint8Array>>
  readonly session?: string
}

export interface TestHost {
  readonly bridge: NativeHost
  /** Every call, as "method argument argument"; slices appear by their length in bytes. */
  readonly calls: string[]
  /** What the person's files hold: a file changes only when a whole transfer has been finished. */
  readonly files: Map<string, Uint8Array>
  /** Commands of the window strip, taken one after another. */
  readonly tabCommands: string[]
  /** Transfers that were neither finished nor dropped. */
  open(): number
}

/**
 * A phone shell that speaks the whole bridge protocol. It imports nothing, so that a test can also send it into a page as
 * text.
 */
export function createTestHost(options: TestHostOptions = {}): TestHost {
  const calls: string[] = []
  const counts: Record<string, number> = {}
  const files = new Map(Object.entries(options.files ?? {}))
  const transfers = new Map<string, { fileName: string; slices: Uint8Array[] }>()
  const results = new Map<string, string>()
  const decodes = new Map<string, Uint8Array[]>()
  const tabCommands: string[] = []
  let ids = 0
  let undecided = options.undecided ?? 0

  const decode = (base64: string) => {
    const text = atob(base64)
    const bytes = new Uint8Array(text.length)
    for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at)
    return bytes
  }
  const encode = (bytes: Uint8Array) => {
    let text = ''
    for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192))
    return btoa(text)
  }
  const join = (slices: readonly Uint8Array[]) => {
    const bytes = new Uint8Array(slices.reduce((sum, slice) => sum + slice.length, 0))
    let at = 0
    for (const slice of slices) {
      bytes.set(slice, at)
      at += slice.length
    }
    return bytes
  }
  const take = (id: string) => {
    const transfer = transfers.get(id)
    if (!transfer) throw new Error(`No transfer ${id}`)
    transfers.delete(id)
    return transfer
  }
  const finish = (id: string, intent: string, source: { name?: string } | null) => {
    const { fileName, slices } = take(id)
    const status = options.status ?? { save: 'saved', export: 'saved', share: 'shared', print: 'printed' }[intent]
    if (status === 'saved') files.set(intent === 'save' ? source!.name! : fileName, join(slices))
    const written = { name: intent === 'save' ? source!.name : fileName, writable: true, token: `file-${fileName}` }
    const result = JSON.stringify({ status, ...(status === 'saved' && { source: written }) })
    results.set(id, result)
    return result
  }

  const methods: Required<NativeHost> = {
    beginSave(fileName) {
      const id = `t${++ids}`
      transfers.set(id, { fileName, slices: [] })
      return id
    },
    appendSaveChunk(id, base64) {
      transfers.get(id)!.slices.push(decode(base64))
      return true
    },
    abortSave: (id) => void transfers.delete(id),
    finishFileOperation: (id, intent, source) => finish(id, intent, JSON.parse(source) as { name: string } | null),
    finishSave(id) {
      finish(id, 'export', null)
      return 'Downloads'
    },
    takeFileResult: (id) => (undecided-- > 0 ? '' : results.get(id)),
    finishShareFiles(text) {
      const all = JSON.parse(text) as string[]
      return all.map((id) => finish(id, 'share', null))[0]!
    },
    readOpenDocumentChunk: (id, offset, length) => encode(options.documents![id]!.subarray(offset, offset + length)),
    finishOpenDocument() {},
    listNativeNotes: () => [],
    readNativeNotes: () => ({ blob: new Blob(), digest: '' }),
    ackNativeNotes() {},
    editNativeNotes(id) {
      const { slices } = take(id)
      return { changed: true, blob: new Blob([join(slices) as BlobPart, '!']), digest: 'd1' }
    },
    getNativeTabSession: () => options.session ?? '',
    openNativeTab: () => true,
    publishNativeTab() {},
    takeNativeTabCommand: () => tabCommands.shift(),
    respondNativeTab() {},
    setPresentationLandscape: () => true,
    beginImageDecode() {
      const handle = `d${++ids}`
      decodes.set(handle, [])
      return handle
    },
    appendImageDecodeChunk(handle, base64) {
      decodes.get(handle)!.push(decode(base64))
      return true
    },
    finishImageDecode: (handle) => join(decodes.get(handle)!).length,
    readImageDecodeChunk: (handle, offset, length) =>
      encode(join(decodes.get(handle)!).subarray(offset, offset + length)),
    disposeImageDecode: (handle) => void decodes.delete(handle),
  }

  const bridge: Record<string, unknown> = {}
  for (const [name, method] of Object.entries(methods)) {
    if (options.lacks?.includes(name as keyof NativeHost)) continue
    bridge[name] = (...given: unknown[]) => {
      const shown = given.map((one, at) =>
        name.endsWith('Chunk') && at === 1 && typeof one === 'string' ? decode(one).length : one,
      )
      calls.push([name, ...shown].join(' '))
      counts[name] = (counts[name] ?? 0) + 1
      const { fault } = options
      if (fault?.method === name && counts[name] === (fault.call ?? 1)) {
        if (fault.kind === 'throw') throw new Error(`${name} failed`)
        return fault.kind === 'silent' ? new Promise(() => {}) : ''
      }
      const answer = (method as (...all: unknown[]) => unknown)(...given)
      return options.later && name !== 'getNativeTabSession' ? Promise.resolve(answer) : answer
    }
  }
  return {
    bridge: bridge as unknown as NativeHost,
    calls,
    files,
    tabCommands,
    open: () => transfers.size + decodes.size,
  }
}
