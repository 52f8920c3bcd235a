import { CFB } from 'xlsx'

/** Packs data as VBA projects do, with literal bytes only. */
export function vbaContainer(data: Uint8Array): Uint8Array {
  const bytes = [1]
  for (let start = 0; start < data.length; start += 3600) {
    const chunk: number[] = []
    const end = Math.min(start + 3600, data.length)
    for (let i = start; i < end; i += 8) chunk.push(0, ...data.subarray(i, Math.min(i + 8, end)))
    const header = 0xb000 | (chunk.length - 1)
    bytes.push(header & 0xff, header >> 8, ...chunk)
  }
  return Uint8Array.from(bytes)
}

type DirRecord = readonly [id: number, data: readonly number[] | string]

/** A record of the "dir" stream; texts are Latin. */
function dirRecords(records: readonly DirRecord[]): Uint8Array {
  return Uint8Array.from(
    records.flatMap(([id, data]) => {
      const bytes = typeof data === 'string' ? Array.from(data, (character) => character.charCodeAt(0)) : data
      // The size that files give for the version is wrong.
      const size = id === 9 ? 4 : bytes.length
      return [id & 0xff, id >> 8, size & 0xff, size >> 8, 0, 0, ...bytes]
    }),
  )
}

export interface VbaFixtureModule {
  readonly name: string
  /** Latin text, or a container as it is to be stored; without it the module has no stream. */
  readonly source?: Uint8Array | string
  readonly isProcedural?: boolean
}

/** A VBA project of these modules; streams hold three bytes before their source. */
export function vbaProject(
  modules: readonly VbaFixtureModule[],
  { codePage = 1252, project = '' }: { readonly codePage?: number; readonly project?: string } = {},
): Uint8Array {
  const latin = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))
  const records = modules.flatMap(({ name, isProcedural = true }, i): DirRecord[] => [
    [25, name],
    [26, `m${i}`],
    [49, [3, 0, 0, 0]],
    [isProcedural ? 33 : 34, []],
    [43, []],
  ])
  const dir = dirRecords([
    [3, [codePage & 0xff, codePage >> 8]],
    [4, 'Project'],
    [9, [1, 0, 0, 0, 2, 0]],
    ...records,
    [16, []],
    [25, 'behind the end'],
  ])
  const file = CFB.utils.cfb_new()
  CFB.utils.cfb_add(file, '/VBA/dir', vbaContainer(dir))
  if (project) CFB.utils.cfb_add(file, '/PROJECT', latin(project))
  modules.forEach(({ source }, i) => {
    if (source === undefined) return
    const container = typeof source === 'string' ? vbaContainer(latin(source)) : source
    CFB.utils.cfb_add(file, `/VBA/m${i}`, Uint8Array.from([9, 9, 9, ...container]))
  })
  return new Uint8Array(CFB.write(file, { type: 'buffer' }) as Uint8Array)
}
