import { loadEnv, type Plugin } from 'vite'
import { root } from './root.mjs'

/**
 * What the page may load. Fetches may also go to the template catalog and to hosts of shared assets that the build
 * names: `VITE_TEMPLATE_CATALOG` (an address) and `VITE_ASSET_HOSTS` (origins, separated by spaces).
 */
export function contentSecurityPolicy(env: Record<string, string | undefined>): string {
  const hosts = [env.VITE_TEMPLATE_CATALOG, ...(env.VITE_ASSET_HOSTS ?? '').split(/\s+/)]
    .filter((address) => !!address)
    .map((address) => new URL(address!).origin)
  return [
    "default-src 'self'",
    "script-src 'self' blob: 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data: blob:",
    "media-src 'self' data: blob:",
    "frame-src 'self' blob:",
    ['connect-src', "'self'", 'data:', 'blob:', ...new Set(hosts)].join(' '),
    "object-src 'none'",
    "base-uri 'none'",
  ].join('; ')
}

/** Writes the policy into the page, for hosts that send no headers, and sends it from the development and preview servers, for workers too. */
export function contentSecurity(): Plugin {
  let policy = ''
  return {
    name: 'vornhall:content-security',
    config(_config, { mode }) {
      policy = contentSecurityPolicy(loadEnv(mode, root, 'VITE_'))
      const headers = { 'Content-Security-Policy': policy }
      return { server: { headers }, preview: { headers } }
    },
    transformIndexHtml: {
      order: 'post',
      handler: () => [
        {
          tag: 'meta',
          attrs: { 'http-equiv': 'Content-Security-Policy', content: policy },
          injectTo: 'head-prepend' as const,
        },
      ],
    },
  }
}
