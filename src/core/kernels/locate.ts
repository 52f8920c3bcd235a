import { kernelAssetRegistry } from './realm'

/**
 * Where a kernel file lies: at the explicit address, else where the host page's registry says, else
 * at the default beside the loading script.
 */
export function resolveKernelAssetUrl(defaultUrl: string, explicitUrl?: string, assetName?: string): string {
  const chosen = explicitUrl ?? (assetName === undefined ? undefined : registeredUrl(assetName))
  if (chosen === undefined) return defaultUrl
  return new URL(chosen, typeof document === 'undefined' ? defaultUrl : document.baseURI).href
}

function registeredUrl(assetName: string): string | undefined {
  const registry = kernelAssetRegistry()
  const url = registry?.urls?.[assetName]
  if (url) return url
  const base = registry?.baseUrl
  if (!base) return undefined
  return `${base}${base.endsWith('/') ? '' : '/'}${assetName}`
}
