/*
 * Holds the masters of the flowchart, swimlane and basic shape stencils as text, one line for each
 * master, under the id of the stencil. The index imports it directly, so these shapes are there
 * without waiting. Outlines are drawn in a box of 100 by 100 and stretched to the size of the
 * master, so equal numbers across and down are equal lengths only in a square one. No line has a
 * column for text slots, and `readMasters` then leaves them out of the geometry.
 */
import type { MasterTexts } from '../master-text'

/**
 * The first column is the master's id and need not follow the order of the lines. An empty third
 * column means the size of the catalog entry. Start/End shows why radii differ: at 144 by 54
 * pixels, 18.75 across and 50 down are both 27 pixels, so its ends are round. The separators have
 * a size of 0 one way; the geometry then gets 1 pixel there, starting at -0.5. Only the ends of a
 * text are trimmed, so a blank line in between would be read as a master with id 0.
 */
export const masters: MasterTexts = {
  basflo_u: `
2 | Process | | re(0,0,100,100)
4 | Decision | | M50 0L100 50L50 100L0 50Z
5 | Subprocess | | re(0,0,100,100);~M10 0V100M90 0V100
6 | Start/End | 1.5 .5625 | rr(0,0,100,100,18.75,50)
7 | Document | | M0 0H100V84C75 66 66 78 50 88C34 98 20 102 0 88Z
8 | Data | | M18 0H100L82 100H0Z
9 | Database | | M0 14A50 14 0 0 1 100 14V86A50 14 0 0 1 0 86Z;~M0 14A50 14 0 0 0 100 14
10 | External Data | | M12 0H100A12 50 0 0 0 100 100H12A12 50 0 0 1 12 0Z
11 | Custom 1 | | M0 22L100 0V100H0Z
12 | Custom 2 | | M0 0H100L82 100H18Z
13 | Custom 3 | | M16 0H100V100H0V21Z
14 | Custom 4 | | M18 0H82L100 50L82 100H18L0 50Z
15 | On-page reference | .75 .75 | el(50,50,50,50)
16 | Off-page reference | .875 .875 | M0 0H100V70L50 100L0 70Z
17 | Dynamic connector | 1 1 | ~M0 0V50H100V100
`,
  xfunc_u: `
2 | Swimlane | 4.375 1.09375 | re(0,0,100,100);~M8 0V100
4 | Separator | 0 3.75 | ~M0 0V100
5 | Swimlane (vertical) | 1.25 6.25 | re(0,0,100,100);~M0 6H100
6 | Separator (vertical) | 3.75 0 | ~M0 0H100
7 | CFF Container | 8 4 | re(0,0,100,100);~M0 8H100
8 | Swimlane List | 8 3.6 | re(0,0,100,100)
9 | Phase List | 8 .3 | re(0,0,100,100)
`,
  basic_u: `
2 | Rectangle | 1.5 1 | re(0,0,100,100)
4 | Square | | re(0,0,100,100)
6 | Circle | | el(50,50,50,50)
5 | Ellipse | 1.5 1 | el(50,50,50,50)
8 | Right Triangle | | M0 0L100 100H0Z
7 | Triangle | 1.2 1 | M50 0L100 100H0Z
63 | Rotated Triangle | 1 1.2 | M0 0L100 50L0 100Z
9 | Pentagon | | po(5)
10 | Hexagon | 1.2 1 | M25 0H75L100 50L75 100H25L0 50Z
11 | Heptagon | | po(7)
12 | Octagon | | M29.3 0H70.7L100 29.3V70.7L70.7 100H29.3L0 70.7V29.3Z
13 | Decagon | | po(10,18)
14 | Can | .8 1.1 | M0 12A50 12 0 0 1 100 12V88A50 12 0 0 1 0 88Z;~M0 12A50 12 0 0 0 100 12
15 | Parallelogram | 1.5 1 | M20 0H100L80 100H0Z
16 | Trapezoid | 1.5 1 | M20 0H80L100 100H0Z
17 | Diamond | | M50 0L100 50L50 100L0 50Z
65 | Cross | | M33 0H67V33H100V67H67V100H33V67H0V33H33Z
19 | Chevron | 1.2 1 | M0 0H75L100 50L75 100H0L25 50Z
20 | Cube | | M0 25L25 0H100V75L75 100H0Z;~M0 25H75V100M75 25L100 0
56 | Drop | | M100 0V50A50 50 0 1 1 50 0Z
51 | Semi Circle | 1 .5 | M0 100A50 100 0 0 1 100 100Z
57 | Semi Ellipse | 1.5 .5 | M0 100A50 100 0 0 1 100 100Z
58 | Cone | 1 1.2 | M50 0L100 88A50 12 0 0 1 0 88Z
59 | Inverted Cone | 1 1.2 | M0 12A50 12 0 0 1 100 12L50 100Z;~M0 12A50 12 0 0 0 100 12
54 | Pyramid | 1.2 1 | M55 0L100 75L65 100L0 80Z;~M55 0L65 100
52 | Pointed Oval | 1.5 1 | M0 50Q50 -50 100 50Q50 150 0 50Z
53 | Funnel | 1.2 1 | M0 12A50 12 0 0 1 100 12L62 60V92A12 8 0 0 1 38 92V60Z;~M0 12A50 12 0 0 0 100 12
55 | Gear | | ge(8)
21 | 4-Point Star | | st(4,.38)
22 | 5-Point Star | | st(5,.382)
23 | 6-Point Star | | st(6,.577)
24 | 7-Point Star | | st(7,.6)
25 | 16-Point Star | | st(16,.78)
26 | 24-Point Star | | st(24,.82)
27 | 32-Point Star | | st(32,.86)
28 | Rounded Rectangle | 1.5 1 | rr(0,0,100,100,12,18)
29 | Single Snip Corner Rectangle | 1.5 1 | M0 0H88L100 18V100H0Z
30 | Snip Same Side Corner Rectangle | 1.5 1 | M12 0H88L100 18V100H0V18Z
31 | Snip Diagonal Corner Rectangle | 1.5 1 | M0 0H88L100 18V100H12L0 82Z
32 | Single Round Corner Rectangle | 1.5 1 | M0 0H88A12 18 0 0 1 100 18V100H0Z
33 | Round Same Side Corner Rectangle | 1.5 1 | M12 0H88A12 18 0 0 1 100 18V100H0V18A12 18 0 0 1 12 0Z
34 | Round Diagonal Corner Rectangle | 1.5 1 | M12 0H100V82A12 18 0 0 1 88 100H0V18A12 18 0 0 1 12 0Z
35 | Snip and Round Single Corner Rectangle | 1.5 1 | M12 0H88L100 18V100H0V18A12 18 0 0 1 12 0Z
36 | Snip Corner Rectangle | 1.5 1 | M12 0H88L100 18V82L88 100H12L0 82V18Z
37 | Round Corner Rectangle | 1.5 1 | rr(0,0,100,100,20,30)
38 | Snip and Round Corner Rectangle | 1.5 1 | M12 0H88L100 18V82A12 18 0 0 1 88 100H12L0 82V18A12 18 0 0 1 12 0Z
39 | Frame | 1.2 1 | re(0,0,100,100)M12 14V86H88V14Z
40 | Frame Corner | | M0 0H100L70 30H30V70L0 100Z
41 | L Shape | | M0 0H40V60H100V100H0Z
42 | Diagonal Stripe | | M50 0H100L0 100V50Z
43 | Plaque | 1.2 1 | M14 0H86A14 17 0 0 0 100 17V83A14 17 0 0 0 86 100H14A14 17 0 0 0 0 83V17A14 17 0 0 0 14 0Z
44 | Donut | | el(50,50,50,50)ho(50,50,25,25)
45 | No Symbol | | el(50,50,50,50)M24.7 33.9A30 30 0 0 0 66.1 75.3ZM75.3 66.1A30 30 0 0 0 33.9 24.7Z
66 | Center Drag Circle | 1.5 1.5 | el(50,50,50,50)
47 | Left Parenthesis | .25 1 | ~M100 0A100 50 0 0 0 100 100
48 | Right Parenthesis | .25 1 | ~M0 0A100 50 0 0 1 0 100
49 | Left Brace | .25 1 | ~M100 0Q50 0 50 12V38Q50 50 0 50Q50 50 50 62V88Q50 100 100 100
50 | Right Brace | .25 1 | ~M0 0Q50 0 50 12V38Q50 50 100 50Q50 50 50 62V88Q50 100 0 100
`,
}
