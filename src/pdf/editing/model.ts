import { computed, markRaw, ref, shallowRef } from 'vue'
import type { KernelModule } from '@/core/kernels'
import type { FontResolver } from '@/text/fonts'
import { isEqual } from '@/schema'
import type { PdfViewerDocument } from '../document/open-document'
import { calculatedFields } from '../model'
import { editPdfDocument, readPdfEditingSnapshot } from './operations'
import type { PdfComment, PdfFieldEdit, PdfFieldValue, PdfFormField } from './records'

const copy = (value: PdfFieldValue): PdfFieldValue => (typeof value === 'object' ? [...value] : value)
const valuesOf = (fields: readonly PdfFormField[]): ReadonlyMap<string, PdfFieldValue> =>
  new Map(fields.map(({ name, value }) => [name, copy(value)]))

export type PdfEditingModel = ReturnType<typeof createPdfEditingModel>

let modelCount = 0

/** The form and the comments of one open document: what is there, and what has been typed since. */
export function createPdfEditingModel(document: PdfViewerDocument) {
  const fields = shallowRef<readonly PdfFormField[]>([])
  const annotations = shallowRef<readonly PdfComment[]>([])
  const values = shallowRef<ReadonlyMap<string, PdfFieldValue>>(new Map())
  const loading = ref(true)
  const error = shallowRef<unknown>()
  const snapshotError = ref('')
  const revision = ref(0)
  const saved = shallowRef<ReadonlyMap<string, PdfFieldValue>>()
  const fontName = ref('')
  let fontBytes: Uint8Array | undefined
  let fontResolver: FontResolver | undefined
  let kernelModule: KernelModule | undefined
  let failure: { readonly error: unknown } | undefined

  const options = () => ({
    ...(kernelModule && { kernelModule }),
    ...(document.password !== undefined && { password: document.password }),
  })

  async function load(): Promise<void> {
    try {
      const snapshot = await readPdfEditingSnapshot(await document.getBytes(), options())
      fields.value = markRaw(await scriptedFields(snapshot.fields))
      annotations.value = markRaw(snapshot.annotations as PdfComment[])
      values.value = valuesOf(fields.value)
    } catch (reason) {
      failure = { error: reason }
      error.value = reason
      snapshotError.value = reason instanceof Error ? reason.message : String(reason)
    } finally {
      loading.value = false
    }
  }
  /** What the document's opening scripts put into the form is where people begin. */
  async function scriptedFields(plain: readonly PdfFormField[]): Promise<readonly PdfFormField[]> {
    const bytes = plain.length ? await document.scriptedBytes() : undefined
    if (!bytes) return plain
    const scripted = await readPdfEditingSnapshot(bytes, options()).catch(() => undefined)
    const found = new Map(scripted?.fields.map((field) => [field.name, field]))
    return plain.map((field) => {
      const after = found.get(field.name)
      if (!after || after.type !== field.type) return field
      // What the file itself locks can't be written into it.
      return { ...field, value: after.value, widgets: after.widgets, readOnly: field.readOnly || after.readOnly }
    })
  }
  const loaded = load()

  const changedFields = (now: ReadonlyMap<string, PdfFieldValue>): PdfFieldEdit[] =>
    fields.value.flatMap(({ name, value, readOnly }) => {
      const current = now.get(name)
      // A locked one has changed by what the form works out, which it does in the file, too.
      return readOnly || current === undefined || isEqual(current, value) ? [] : [{ name, value: copy(current) }]
    })
  /** With what the form works out. It follows from all that isn't as in the file, so that taking that back leaves nothing. */
  function withCalculated(next: Map<string, PdfFieldValue>, entered: string): Map<string, PdfFieldValue> {
    const others = fields.value.filter(({ calculation, name }) => calculation && name !== entered)
    for (const { name, value } of others) next.set(name, value)
    const textOf = (name: string) => {
      const value = next.get(name)
      if (typeof value !== 'boolean') return String(value)
      return value ? (fields.value.find((field) => field.name === name)?.widgets[0]?.exportValue ?? '') : ''
    }
    const changed = fields.value.flatMap(({ name, value }) => (isEqual(next.get(name), value) ? [] : [name]))
    for (const [name, result] of calculatedFields(fields.value, changed, textOf)) next.set(name, result)
    return next
  }
  /** Something was typed that the document's own pages don't show. */
  const isFilled = computed(() => changedFields(values.value).length > 0)
  const isSaved = ({ name, value }: PdfFormField) => isEqual(values.value.get(name), saved.value?.get(name) ?? value)

  return {
    /** Tells its fields in the page from those of other open documents, which may have the same names. */
    id: `pdf-form-${++modelCount}`,
    fields,
    /** In points, by the ids of the fields on the pages. */
    frameWidths: computed(
      () => new Map(fields.value.flatMap(({ widgets }) => widgets.map(({ id, frameWidth }) => [id, frameWidth]))),
    ),
    annotations,
    values,
    loading,
    /** Why the form couldn't be read or written, to be told to people; cleared by the next change. */
    error,
    snapshotError,
    /** Rises with every change. */
    revision,
    isFilled,
    dirty: computed(() => !fields.value.every(isSaved)),
    /** What is in the form now is in a file. */
    markSaved: () => (saved.value = values.value),
    fontName,

    setValue(name: string, value: PdfFieldValue): void {
      const field = fields.value.find((candidate) => candidate.name === name)
      if (!field || field.readOnly || field.type === 'unsupported' || isEqual(values.value.get(name), value)) return
      values.value = withCalculated(new Map(values.value).set(name, copy(value)), name)
      error.value = undefined
      revision.value++
    },
    setFont(bytes: Uint8Array, name = 'Custom font'): void {
      fontBytes = bytes.slice()
      fontName.value = name
      error.value = undefined
      revision.value++
    },
    setFontResolver: (resolver?: FontResolver) => (fontResolver = resolver),
    setKernel: (module?: KernelModule) => (kernelModule = module),
    getFontBytes: () => fontBytes?.slice(),
    ready: () => loaded,
    /** What the fields hold that the document's own bytes don't, to be kept on the device: no passwords. */
    typed: () =>
      changedFields(values.value).filter(
        ({ name }) => !fields.value.some((field) => field.name === name && field.password),
      ),

    /** The file with the values typed so far. */
    async bytes(): Promise<Uint8Array> {
      const now = loading.value ? undefined : values.value
      const chosen = { ...(fontBytes && { fontBytes: fontBytes.slice() }), ...(fontResolver && { fontResolver }) }
      await loaded
      const source = await document.getBytes()
      const changed = changedFields(now ?? values.value)
      if (!changed.length) return source
      if (failure) throw failure.error
      try {
        const edited = await editPdfDocument(source, { fields: changed }, { ...options(), ...chosen })
        return new Uint8Array(await edited.arrayBuffer())
      } catch (reason) {
        error.value = reason
        throw reason
      }
    },
  }
}
