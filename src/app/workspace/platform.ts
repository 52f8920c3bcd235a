import { type NativeHost, nativeHost } from '@/core/host'

export type System = 'harmonyos' | 'android' | 'ios' | 'browser'

/** Where the page runs. Worked out once, when the workspace is made. */
export interface Platform {
  readonly system: System
  /** The host's name for this window; empty where there are no native windows. */
  readonly session: string
  /** In a phone's app with a single window. It has editors of its own for some formats. */
  readonly mobile: boolean
  /** The phone has a notes screen, which takes the notebooks. */
  readonly nativeNotes: boolean
}

export function detectPlatform(): Platform {
  const host = nativeHost()
  const session = sessionOf(host)
  return {
    system: host ? detectSystem(navigator.userAgent) : 'browser',
    session,
    mobile: !!host && !session,
    nativeNotes: !!host?.editNativeNotes,
  }
}

/** The page has to come up whatever the app around it answers. */
function sessionOf(host: NativeHost | undefined): string {
  try {
    const session: unknown = host?.getNativeTabSession?.()
    return typeof session === 'string' ? session : ''
  } catch (error) {
    console.warn('The app doesn’t tell which window this is.', error)
    return ''
  }
}

function detectSystem(userAgent: string): System {
  if (/OpenHarmony|HarmonyOS|ArkWeb/i.test(userAgent)) return 'harmonyos'
  // A tablet's web view calls itself a Mac, and has no other sign than its touch screen.
  if (/iPhone|iPad|Macintosh/.test(userAgent)) return 'ios'
  return 'android'
}

/** How the activity panel names the assistant that drives the workspace. */
export interface PlatformProfile {
  readonly id: string
  readonly label: string
  readonly connection: string
  readonly detail: string
}

const filesBridge = '支持系统文件选择、保存与本地自动保存'

export const platformProfiles: Readonly<Record<System, PlatformProfile>> = {
  harmonyos: {
    id: 'xiaoyi',
    label: '小艺',
    connection: 'Intents Kit 已就绪',
    detail: '通过 HarmonyOS Intents Kit 调用',
  },
  android: { id: 'android', label: 'Android', connection: 'Android 文件桥接已就绪', detail: filesBridge },
  ios: { id: 'ios', label: 'iOS', connection: 'iOS 文件桥接已就绪', detail: filesBridge },
  browser: { id: 'android', label: 'Android', connection: '浏览器预览模式', detail: '未连接移动端原生桥接' },
}
