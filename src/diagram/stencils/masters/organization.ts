/*
 * Lists the org chart shapes as plain text tables, one per stencil key, with nothing computed
 * here. A row gives master numbers, their names, an optional pair of sizes, an outline and the
 * boxes for its texts, divided by upright bars. Numbers and names are slash lists of equal length,
 * so a single outline and one set of text boxes serve six roles.
 */
import type { MasterTexts } from '../master-text'

/**
 * Outlines and text boxes share one box of 100 by 100, so they have to be changed together. In the
 * first row the box "4 15 26 70 AB" spans 4 to 30 across, just as `el(17,50,13,34.7)` does, and
 * Name starts at 32, clear of it. Two radii differ because they are shares of width and of height:
 * `rr(0,0,100,100,4,10.7)` begins as `M4 0H96A4 10.7 0 0 1 100 10.7`.
 */
export const masters: MasterTexts = {
  basicorgchart_initials_u: `
53/50/47/44/41/38 | Executive/Manager/Assistant/Consultant/Staff/Vacancy | | rr(0,0,100,100,4,10.7);^el(17,50,13,34.7) | 1 1 32 10 66 42 Name; 1 1 32 50 66 40 *; 1 1 4 15 26 70 AB
35/32/29/26/23/20 | Executive 1/Manager 1/Assistant 1/Consultant 1/Staff 1/Vacancy 1 | 1.5 1.25 | rr(0,24,100,76,5,6);^el(50,24,20,24) | 1 1 0 50 100 24 Name; 1 1 0 73 100 24 *; 1 1 30 4 40 40 AB
17/14/11/8/5/2 | Executive 2/Manager 2/Assistant 2/Consultant 2/Staff 2/Vacancy 2 | | re(0,0,100,100);^re(0,0,32,100) | 1 1 34 10 64 42 Name; 1 1 34 50 64 40 *; 1 1 0 0 32 100 AB
`,
  basicorgchart_u: `
2/3/4/5/6/7 | Executive/Manager/Assistant/Consultant/Staff/Vacancy | | re(0,0,100,100) | 1 1 0 8 100 44 Name; 1 1 0 50 100 42 *
`,
  badgeorgchart_initials_u: `
36/32/29/26/23/20 | Executive 1/Manager 1/Assistant 1/Consultant 1/Staff 1/Vacancy 1 | | rr(0,0,100,100,8,5.7)M38 5V9H62V5Z;^el(50,36,26,18.6) | 1 1 0 58 100 18 Name; 1 1 0 76 100 18 *; 1 1 24 20 52 32 AB
17/14/11/8/5/2 | Executive 2/Manager 2/Assistant 2/Consultant 2/Staff 2/Vacancy 2 | | M20 0H80L100 14V86L80 100H20L0 86V14Z;^el(50,36,26,18.6) | 1 1 0 58 100 18 Name; 1 1 0 76 100 18 *; 1 1 24 20 52 32 AB
`,
  pinboardorgchart_initials_u: `
25/23/21/19/17/15 | Executive 1/Manager 1/Assistant 1/Consultant 1/Staff 1/Vacancy 1 | | re(0,8,100,92);^el(50,8,6.6,8) | 1 1 32 24 66 30 Name; 1 1 32 56 66 30 *; 1 1 5 22 26 50 AB
13/11/9/7/5/2 | Executive 2/Manager 2/Assistant 2/Consultant 2/Staff 2/Vacancy 2 | | M0 8H100V82L85 100H0Z;~M100 82H85V100;^el(50,8,6.6,8) | 1 1 32 24 66 30 Name; 1 1 32 56 66 30 *; 1 1 5 22 26 50 AB
`,
  medalorgchart_initials_u: `
36/32/29/26/23/20 | Executive 1/Manager 1/Assistant 1/Consultant 1/Staff 1/Vacancy 1 | | re(0,66,100,34);M36 42L26 64L39 60L48 70V46ZM64 42L74 64L61 60L52 70V46Z;^el(50,26,34,24.3) | 1 1 0 70 100 14 Name; 1 1 0 84 100 14 *; 1 1 24 14 52 24 AB
17/14/11/8/5/2 | Executive 2/Manager 2/Assistant 2/Consultant 2/Staff 2/Vacancy 2 | | rr(0,66,100,34,10,7);M36 42L26 64L39 60L48 70V46ZM64 42L74 64L61 60L52 70V46Z;^M50 1L84 13V39L50 51L16 39V13Z | 1 1 0 70 100 14 Name; 1 1 0 84 100 14 *; 1 1 24 14 52 24 AB
`,
  rolloutorgchart_initials_u: `
36/32/29/26/23/20 | Executive 1/Manager 1/Assistant 1/Consultant 1/Staff 1/Vacancy 1 | | re(6,8,88,84);^rr(0,0,11,100,5.5,12.2)rr(89,0,11,100,5.5,12.2) | 1 1 38 12 50 38 Name; 1 1 38 50 50 38 *; 1 1 12 15 24 70 AB
17/14/11/8/5/2 | Executive 2/Manager 2/Assistant 2/Consultant 2/Staff 2/Vacancy 2 | 1.5 1.25 | re(6,8,88,86);^rr(0,0,100,15,6.3,7.5)rr(0,85,100,15,6.3,7.5) | 1 1 36 20 56 30 Name; 1 1 36 50 56 30 *; 1 1 8 24 26 50 AB
`,
}
