import type { CatalogSet } from '@/ui/base'
import { equationFormTexts } from '@/ui/equations'
import { ribbonTexts } from '@/ui/ribbon'
import { citationTexts } from './citation-texts'
import { compareTexts } from './compare-texts'
import { contentControlTexts } from './content-control-texts'
import { dialogTexts } from './dialog-texts'
import { drawingTexts } from './drawing-texts'
import { equationTexts } from './equation-texts'
import { frameTexts } from './frame-texts'
import { infoTexts } from './info-texts'
import { referenceTexts } from './reference-texts'
import { reviewRoundTexts } from './review-round-texts'
import { reviewTexts } from './review-texts'
import { docxRibbonTexts } from './ribbon-texts'
import { symbolTexts } from './symbol-texts'

/** All texts of the editor, with those of the shared ribbon controls that it names its own commands after. */
export const docxTexts: CatalogSet = /* @__PURE__ */ Object.fromEntries(
  (['en-US', 'zh-CN'] as const).map((locale) => [
    locale,
    Object.assign(
      {},
      ...[
        ribbonTexts,
        frameTexts,
        docxRibbonTexts,
        dialogTexts,
        reviewTexts,
        equationFormTexts,
        equationTexts,
        drawingTexts,
        citationTexts,
        referenceTexts,
        contentControlTexts,
        infoTexts,
        compareTexts,
        reviewRoundTexts,
        symbolTexts,
      ].map((texts) => texts[locale]),
    ),
  ]),
)
