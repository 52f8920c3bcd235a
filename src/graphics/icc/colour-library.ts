/**
 * Runs the qcms WebAssembly module and hands out its colour transforms as plain numbers. The code
 * is compiled once and shared, while each library gets an instance with its own memory, so a
 * transform number means something only to the library that made it. A caller creates a transform
 * from a profile's bytes, converts colours with it, then releases it.
 */
interface LibraryExports {
  readonly memory: WebAssembly.Memory
  readonly __wbindgen_externrefs: WebAssembly.Table
  readonly __wbindgen_malloc: (size: number, alignment: number) => number
  readonly __wbindgen_start: () => void
  readonly qcms_enable_iccv4: () => void
  readonly qcms_transformer_from_memory: (pointer: number, length: number, kind: number, intent: number) => number
  readonly qcms_convert_one: (transform: number, value: number) => number
  readonly qcms_convert_three: (transform: number, ...values: number[]) => number
  readonly qcms_convert_four: (transform: number, ...values: number[]) => number
  readonly qcms_drop_transformer: (transform: number) => void
}

const PERCEPTUAL = 0

async function fetchCode(): Promise<ArrayBuffer> {
  const { default: address } = await import('pdfjs-dist/wasm/qcms_bg.wasm?url')
  const response = await fetch(address)
  if (!response.ok) throw new Error(`The colour library could not be loaded (${response.status}).`)
  return response.arrayBuffer()
}

let compiled: Promise<WebAssembly.Module> | undefined

/**
 * The first caller's loadCode decides what is compiled; later callers share that promise, even
 * while it is pending, and their own loader isn't called. After a failure the next call loads
 * again, but the failed promise is still returned, so the caller sees the error.
 */
function compile(loadCode: () => Promise<BufferSource>): Promise<WebAssembly.Module> {
  compiled ??= loadCode().then((code) => WebAssembly.compile(code))
  // A failure of the network must not last.
  compiled.catch(() => (compiled = undefined))
  return compiled
}

/** The colour-management library (qcms) with the few services that it wants from its host. */
export class ColourLibrary {
  private constructor(private readonly exports: LibraryExports) {}

  static async create(loadCode: () => Promise<BufferSource> = fetchCode): Promise<ColourLibrary> {
    const module = await compile(loadCode)
    let library: LibraryExports | undefined
    const services: Readonly<Record<string, (first: number, second: number) => void>> = {
      // The names end in a number that changes with each version.
      __wbg___wbindgen_throw_(pointer, length) {
        throw new Error(new TextDecoder().decode(new Uint8Array(library!.memory.buffer, pointer, length)))
      },
      __wbg_copy_result_() {},
      __wbindgen_init_externref_table() {
        // Growing returns the old length, so the four constants fill exactly the new slots.
        const table = library!.__wbindgen_externrefs
        const offset = table.grow(4)
        table.set(0, undefined)
        ;[undefined, null, true, false].forEach((value, index) => table.set(offset + index, value))
      },
    }
    const imports: Record<string, Record<string, (first: number, second: number) => void>> = {}
    for (const { module: owner, name } of WebAssembly.Module.imports(module)) {
      const service = Object.keys(services).find((start) => name.startsWith(start))
      if (!service) throw new Error(`Unsupported QCMS import ${name}.`)
      ;(imports[owner] ??= {})[name] = services[service]!
    }
    const instance = await WebAssembly.instantiate(module, imports)
    // The services above read this variable, so it must be set before the start function runs.
    library = instance.exports as unknown as LibraryExports
    library.__wbindgen_start()
    library.qcms_enable_iccv4()
    return new ColourLibrary(library)
  }

  /** Gives 0 for a profile that can't be used. */
  createTransform(profile: Uint8Array, kind: number): number {
    const pointer = this.exports.__wbindgen_malloc(profile.length, 1) >>> 0
    // The view is made after the allocation, because growing the memory detaches earlier buffers.
    new Uint8Array(this.exports.memory.buffer, pointer, profile.length).set(profile)
    return this.exports.qcms_transformer_from_memory(pointer, profile.length, kind, PERCEPTUAL) >>> 0
  }

  /** Red, green and blue in one number, red in the highest byte. */
  convert(transform: number, count: number, [first, second, third, fourth]: readonly number[]): number {
    // The count chooses the export, not the array's length: IccConverter passes four values even
    // for grey. Red 255, green 128, blue 0 come back as 0xFF8000.
    const { exports } = this
    if (count === 1) return exports.qcms_convert_one(transform, first!)
    if (count === 4) return exports.qcms_convert_four(transform, first!, second!, third!, fourth!)
    return exports.qcms_convert_three(transform, first!, second!, third!)
  }

  /**
   * The number must not be used again afterwards.
   */
  releaseTransform(transform: number): void {
    this.exports.qcms_drop_transformer(transform)
  }
}
