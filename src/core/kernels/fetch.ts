import { sha256Hex } from '@/ooxml'
import { verifySha256 } from './digest'
import { isNode } from './platform'

/** Where Android's web view serves the files packaged with the application. */
const androidAssetOrigin = 'https://appassets.androidplatform.net'
const androidPackagedAssets = 'file:///android_asset/web/assets/'

/** A server's answer that was no kernel, or none at all: then its status is 0. */
export class KernelFetchError extends Error {
  override readonly name = 'KernelFetchError'
  readonly code?: string

  constructor(
    readonly status: number,
    url: string,
    options?: ErrorOptions,
  ) {
    super(`The kernel module fetch failed: ${status} (${url})`, options)
    if (status === 0 && globalThis.navigator?.onLine === false) this.code = 'offline'
  }
}

/** The file's bytes, which have the pinned digest. */
export async function fetchVerifiedAsset(url: string, digest: string): Promise<Uint8Array<ArrayBuffer>> {
  if (url.startsWith('file:') && isNode()) {
    const { readFile } = await import(/* @vite-ignore */ 'node:fs/promises')
    return verifySha256(new Uint8Array(await readFile(new URL(url))), digest)
  }
  const address = url.startsWith(androidPackagedAssets)
    ? `${androidAssetOrigin}/assets/web/assets/${url.slice(url.lastIndexOf('/') + 1)}`
    : url
  const bytes = await fetchBytes(address)
  if ((await sha256Hex(bytes)) === digest) return bytes
  // A host's address may stay the same from release to release: a cache may still hold the last one.
  return verifySha256(await fetchBytes(address, { cache: 'reload' }), digest)
}

async function fetchBytes(url: string, options?: RequestInit): Promise<Uint8Array<ArrayBuffer>> {
  const noAnswer = (cause: unknown) => {
    throw new KernelFetchError(0, url, { cause })
  }
  const response = await fetch(url, options).catch(noAnswer)
  if (!response.ok) throw new KernelFetchError(response.status, url)
  return new Uint8Array(await response.arrayBuffer().catch(noAnswer))
}
