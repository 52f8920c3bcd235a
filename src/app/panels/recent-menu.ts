/*
 * Builds the menu of one recent document, whose item ids are the actions that can be taken on it.
 */
import type { EditorI18n } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import type { RecentAction, RecentEntry } from '../workspace/kept/recent-entries'

/** What can be done with a document of the list. */
export function recentMenu(i18n: EditorI18n, entry: RecentEntry): readonly (MenuItem & { id: RecentAction })[] {
  // `favorite` keeps its id in both states and only its label changes, so whoever handles the
  // action has to look at the entry to know which way it goes.
  return [
    { id: 'favorite', label: i18n.t(entry.favorite ? 'recent.unfavorite' : 'recent.favorite') },
    { id: 'rename', label: i18n.t('recent.rename') },
    { id: 'share', label: i18n.t('recent.share') },
    { id: 'export', label: i18n.t('recent.export') },
    { id: 'delete', label: i18n.t('recent.deleteRecord'), danger: true, separatorBefore: true },
  ]
}
