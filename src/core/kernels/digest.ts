import { sha256Hex } from '@/ooxml'

/** The same bytes, or a refusal: they are not the kernel that this build expects. */
export async function verifySha256(bytes: Uint8Array<ArrayBuffer>, digest: string): Promise<Uint8Array<ArrayBuffer>> {
  if ((await sha256Hex(bytes)) !== digest) throw digestMismatch()
  return bytes
}

/** The page is older than the kernels beside it, or something changed them on the way: loading the page anew may help. */
export function digestMismatch(options?: ErrorOptions): Error {
  return Object.assign(new Error('The kernel module was refused: SHA-256 mismatch', options), {
    code: 'KernelFetchError',
  })
}
