/*
 * Maps command types to the planners that work out their changes against the whole document. Most
 * entries hand over an imported planner as it is. The table view also needs captured sources, so
 * these are resolved first and passed to its planner as a third argument. The ports stay in the
 * closure, and the context is asked for anew whenever that command is planned.
 */
import type { AiContentTransferStore } from '@/core/ai'
import { planCitationLink } from './references/citation-markers'
import { planReferenceLink } from './references/link-references'
import { planCaptionNormalize } from './references/normalize-captions'
import type { SemanticPlanner } from './semantic-plan'
import { planTableBind } from './tables/binding'
import { resolveCapturedSources } from './tables/source-transfer'
import { planTableView, type ViewCommand } from './tables/view-plan'
import { planStyleRolesBind } from './templates/style-roles'
import { planTemplateFill, planTemplateProfileSet, planTemplateStripInstructions } from './templates/template-profile'

export interface PlannerPorts {
  /** Holds what other documents have captured. */
  readonly tableSources?: AiContentTransferStore
  readonly getContext: () => unknown
}

/** Commands that are planned against the whole document and run alone. */
export const semanticPlanners = (ports: PlannerPorts): Readonly<Record<string, SemanticPlanner>> => ({
  'caption.normalize': planCaptionNormalize,
  'reference.link': planReferenceLink,
  'citation.link': planCitationLink,
  'style.roles.bind': planStyleRolesBind,
  'template.profile.set': planTemplateProfileSet,
  'template.fill': planTemplateFill,
  'template.stripInstructions': planTemplateStripInstructions,
  'table.bind': planTableBind,
  async 'table.view.set'(document, command) {
    // The cast checks nothing at run time, so a command of another shape would reach both calls
    // below.
    const plan = command as unknown as ViewCommand
    return planTableView(document, plan, await resolveCapturedSources(plan, ports.tableSources, ports.getContext()))
  },
})
