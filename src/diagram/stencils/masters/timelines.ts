/*
 * Lists the timeline shapes in the same kind of text tables, from plain buttons and cards to whole
 * timelines with many labels. Outlines mix raw path letters with short calls that `outlinePath`
 * expands, and it passes everything outside those calls through unchanged. Most rows describe one
 * shape, while the circular row draws ten from one outline.
 */
import type { MasterTexts } from '../master-text'

/**
 * In `se(0,#36,50,36)` the part with "#" is multiplied by the place: place 3 gives a slice to 108
 * degrees, and place 10 reaches 360, where `segment` returns a full ring instead of an arc that
 * would end where it starts. `sg(2,50,38,4)` leaves gaps of 4 degrees, with pieces from 2 to 178
 * and from 182 to 358. Calls need a lower case name that `CALLS` knows, since an unknown one
 * throws; path letters are upper case, so `H0Zre(0,80,100,20)` still splits correctly.
 */
export const masters: MasterTexts = {
  timelinebutton_u: `
37 | Button 1 | | el(50,50,50,50)
39 | Button 2 | | el(50,50,50,50);^el(50,50,38,38)
41 | Button 3 | | rr(0,0,100,100,20,20)
43 | Button 4 | | M50 0L100 50L50 100L0 50Z
45 | Button 5 | | M25 6.7H75L100 50L75 93.3H25L0 50Z
47 | Button 6 | .8 1.1 | M50 100L28 68.5A50 36.4 0 1 1 72 68.5Z;^el(50,36.4,34,24.7)
34 | Channel | 8 .3 | rr(0,0,100,100,1.9,50)
`,
  timelinecards_u: `
11 | Card 1 | | re(0,0,100,100);^re(0,0,100,25) | 1 1 0 0 100 25 Date; 1 1 0 25 100 75 Text
12 | Card 2 | | re(0,0,100,100);^re(0,75,100,25) | 1 1 0 75 100 25 Date; 1 1 0 0 100 75 Text
13 | Card 3 | | re(0,0,100,100);^re(0,0,25,100) | 1 1 0 0 25 100 Date; 1 1 25 0 75 100 Text
16 | Card 4 | | rr(0,0,100,100,8,9);~M10 28H90 | 1 1 0 4 100 24 Date; 1 1 0 30 100 66 Text
17 | Card 5 | | M0 0H84L100 18V100H0Z;~M84 0V18H100 | 1 1 0 4 84 24 Date; 1 1 0 30 100 66 Text
`,
  timelinecards2_u: `
9 | Card 1 | | re(0,0,100,80)M44 80L50 90L56 80Z;el(50,95,6.2,5) | 1 1 0 0 100 20 Date; 1 1 0 20 100 60 Text
10 | Card 2 | | re(0,20,100,80)M44 20L50 10L56 20Z;el(50,5,6.2,5) | 1 1 0 20 100 20 Date; 1 1 0 40 100 60 Text
`,
  timelinecircular_u: `
20/21/22/23/24/25/27/29/31/33 | Circular 1/Circular 2/Circular 3/Circular 4/Circular 5/Circular 6/Circular 7/Circular 8/Circular 9/Circular 10 | | el(50,50,50,50)ho(50,50,36,36);^se(0,#36,50,36)
`,
  timelineleaves_u: `
23 | Leaf 1 | | M0 100C0 40 40 0 100 0C100 60 60 100 0 100Z;~M0 100L70 30
24 | Leaf 2 | | M100 100C100 40 60 0 0 0C0 60 40 100 100 100Z;~M100 100L30 30
25 | Leaf 3 | 1 1.4 | M50 100C-12 70 0 25 50 0C100 25 112 70 50 100Z;~M50 100V30
20 | Support Line | .1 6 | re(0,0,100,100)
`,
  timelineparallel_u: `
27 | Parallel 1 | | M6 0H100L94 100H0Z
28 | Parallel 2 | | M0 0H94L100 100H6Z
29 | Parallel 3 | | M0 0H94L100 50L94 100H0L6 50Z
30 | Parallel 4 | | rr(0,0,100,100,8.3,50)
`,
  timelinerings_u: `
34 | Ring 1 | | el(50,50,50,50)ho(50,50,38,38)
36 | Ring 2 | | el(50,50,50,50)ho(50,50,42,42);^el(50,50,34,34)
39 | Ring 3 | | sg(2,50,38,4)
41 | Ring 4 | | sg(4,50,38,4)
29 | Channel | 8 .3 | rr(0,0,100,100,1.9,50)
`,
  timelinetriangle_u: `
35 | Triangle 1 | | M50 0L100 100H0Z
38 | Triangle 2 | | M0 0H100L50 100Z
41 | Triangle 3 | .9 1 | M0 0L100 50L0 100Z
44 | Triangle 4 | .9 1 | M100 0V100L0 50Z
47 | Triangle 5 | | M0 0L100 100H0Z
50 | Triangle 6 | | M100 0V100H0Z
53 | Triangle 7 | | M50 0L100 100H0Z;^M50 32L76 84H24Z
56 | Triangle 8 | | M0 0H100L50 100Z;^M24 16H76L50 68Z
62 | Triangle 9 | 1 1.2 | M50 0L100 75H0Zre(0,80,100,20)
`,
  smarttimeline_u: `
28 | Smart Yearly Goals Timeline | | ^re(0,44,100,12);~ti(12,44,56)M12.5 44V30M37.5 56V70M62.5 44V30M87.5 56V70 | 12 1 0 44 100 12 Jan/Feb/Mar/Apr/May/Jun/Jul/Aug/Sep/Oct/Nov/Dec; 1 1 0 2 25 28 Goal 1; 1 1 25 70 25 28 Goal 2; 1 1 50 2 25 28 Goal 3; 1 1 75 70 25 28 Goal 4
27 | Smart Company Research Timeline | | M0 36H17L20 50L17 64H0ZM20 36H37L40 50L37 64H20L23 50ZM40 36H57L60 50L57 64H40L43 50ZM60 36H77L80 50L77 64H60L63 50ZM80 36H97L100 50L97 64H80L83 50Z | 5 1 2 36 97 28 Question/Sources/Survey/Analysis/Report; 5 1 0 68 100 30 Text
`,
}
