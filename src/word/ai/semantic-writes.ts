import { planCitationLink } from './references/citation-markers'
import { planReferenceLink } from './references/link-references'
import { planCaptionNormalize } from './references/normalize-captions'
import type { SemanticPlanner } from './semantic-plan'
import { planStyleRolesBind } from './templates/style-roles'
import { planTemplateFill, planTemplateProfileSet, planTemplateStripInstructions } from './templates/template-profile'

/** Commands that are planned against the whole document and run alone. */
export const semanticPlanners: Readonly<Record<string, SemanticPlanner>> = {
  'caption.normalize': planCaptionNormalize,
  'reference.link': planReferenceLink,
  'citation.link': planCitationLink,
  'style.roles.bind': planStyleRolesBind,
  'template.profile.set': planTemplateProfileSet,
  'template.fill': planTemplateFill,
  'template.stripInstructions': planTemplateStripInstructions,
}
