import type { KernelOperations } from '../frame'

/** A document of one format, made by the `configure` request. */
export interface FormatDocument extends Pick<KernelOperations, 'open' | 'requests'> {
  /** What `save` gives: the bytes that the last request prepared. */
  prepared?: Uint8Array
  /** Takes the bytes that the request before has announced. */
  upload?(bytes: Uint8Array): unknown
}
