/*
 * Holds the masters of the stencils in the diagrams group as text: arrows, callouts, charts,
 * processes, cycles, pyramids, matrices, Venn diagrams and business frameworks. The index imports
 * it when one of them is first opened. Except for arrows and callouts, the catalog gives these
 * stencils a paint that colours part by part, so the way an outline is divided decides its
 * colours, not just its form. Many lines also end in text slots, whose boxes are placed by hand
 * over the parts and have to be moved along with them.
 */
import type { MasterTexts } from '../master-text'

/**
 * Under 'parts' and 'sheer', an outline that runs clockwise starts a new colour, while one running
 * the other way joins the part before it as a hole. "=" keeps the last colour, as for the second
 * bar of Equals Sign, so a filled part without it must come first. "^" is white here and takes no
 * colour from the list. Slots divide their box into cells: in Two-Step Process, "2 1 8 0 88 100"
 * makes two cells 44 wide, at 8 and 52, which on 288 pixels start at 23.04 and 149.76. Slots are
 * separated by a semicolon and a space.
 */
export const masters: MasterTexts = {
  arrows_u: `
2 | Simple Arrow | | M0 25H60V0L100 50L60 100V75H0Z
3 | Simple Double Arrow | | M0 50L30 0V25H70V0L100 50L70 100V75H30V100Z
4 | Slim Arrow | 1.5 .5 | M0 35H78V0L100 50L78 100V65H0Z
5 | Slim Double Arrow | 1.5 .5 | M0 50L22 0V35H78V0L100 50L78 100V65H22V100Z
6 | Up Arrow | 1 1.5 | M25 100V40H0L50 0L100 40H75V100Z
7 | Up-Down Arrow | 1 1.5 | M50 0L100 30H75V70H100L50 100L0 70H25V30H0Z
8 | Notched Arrow | | M0 25H60V0L100 50L60 100V75H0L17 50Z
9 | Striped Arrow | | re(0,25,5,50)re(9,25,8,50)M21 25H60V0L100 50L60 100V75H21Z
10 | Pentagon Arrow | | M0 0H70L100 50L70 100H0Z
11 | Chevron Arrow | | M0 0H70L100 50L70 100H0L30 50Z
12 | Tapered Arrow | | M0 50L62 28V0L100 50L62 100V72Z
13 | Diagonal Arrow | 1.2 1.2 | M100 0V60L80 40L20 100L0 80L60 20L40 0Z
14 | Three-Way Arrow | 1.5 1.2 | M50 0L65 25H57V62H80V50L100 75L80 100V88H20V100L0 75L20 50V62H43V25H35Z
15 | Four-Way Arrow | 1.2 1.2 | M50 0L65 20H57V43H80V35L100 50L80 65V57H57V80H65L50 100L35 80H43V57H20V65L0 50L20 35V43H43V20H35Z
16 | Bent Arrow | 1.2 1.2 | M0 100V48A30 30 0 0 1 30 18H65V0L100 30L65 60V42H30A6 6 0 0 0 24 48V100Z
17 | Bent Double Arrow | 1.2 1.2 | M25 0L50 30H37V63H70V50L100 75L70 100V87H13V30H0Z
18 | U-Turn Arrow | 1.2 1.2 | M0 100V42A41 42 0 0 1 82 42V65H100L72 100L44 65H62V42A21 22 0 0 0 20 42V100Z
19 | Curved Arrow | 1.2 1.2 | M0 100C0 45 25 20 65 20V0L100 32L65 64V44C40 44 22 60 20 100Z
20 | Arched Double Arrow | | M20 100L0 62H10A40 62 0 0 1 90 62H100L80 100L60 62H70A20 32 0 0 0 30 62H40Z
21 | Circular Arrow | 1.2 1.2 | aa(20,350,42,26)
22 | Two Circular Arrows | 1.2 1.2 | cy(2,42,26,14)
23 | Arrow with Bar | | re(0,0,8,100)M15 28H62V4L100 50L62 96V72H15Z
24 | Arrow with Circle | | el(13,50,13,19.5)M32 34H66V8L100 50L66 92V66H32Z
25 | Split Arrow | 1.5 1.2 | M0 42H25L50 12H75V0L100 20L75 40V28H58L40 50L58 72H75V60L100 80L75 100V88H50L25 58H0Z
26 | Merge Arrow | 1.5 1.2 | M0 8H32L54 40H72V20L100 50L72 80V60H54L32 92H0V76H23L41 50L23 24H0Z
27 | Trend Arrow | | M0 84L32 42L54 62L78 28L66 16L100 0V46L89 37L56 86L34 66L10 98Z
28 | Stepped Arrow | | M0 84H26V50H52V16H78V0L100 24L78 48V32H68V66H42V100H0Z
29 | Open Arrow | 1.5 .5 | ~M0 50H100M80 0L100 50L80 100
`,
  ba_dec_cal_u: `
2 | Comment Callout 1 | | M6 0H94A6 9 0 0 1 100 9V66A6 9 0 0 1 94 75H40L20 100L24 75H6A6 9 0 0 1 0 66V9A6 9 0 0 1 6 0Z
3 | Comment Callout 2 | | M6 0H94A6 9 0 0 1 100 9V66A6 9 0 0 1 94 75H76L80 100L60 75H6A6 9 0 0 1 0 66V9A6 9 0 0 1 6 0Z
4 | Box Callout 1 | | M0 0H100V75H40L20 100L24 75H0Z
5 | Box Callout 2 | | M0 0H100V75H76L80 100L60 75H0Z
6 | Bottom Callout | | M0 0H100V80H58L50 100L42 80H0Z
7 | Top Callout | | M42 20L50 0L58 20H100V100H0V20Z
8 | Left Callout | | M14 0H100V100H14V62L0 50L14 38Z
9 | Right Callout | | M0 0H86V38L100 50L86 62V100H0Z
10 | Oval Callout 1 | | M40 75.2L18 100L22 69.5A50 38 0 1 1 40 75.2Z
11 | Oval Callout 2 | | M78 69.5L82 100L60 75.2A50 38 0 1 1 78 69.5Z
12 | Pin Callout | 1 1.3 | M50 100C38 74 0 64 0 38.5A50 38.5 0 0 1 100 38.5C100 64 62 74 50 100Z
13 | Thought Callout 1 | | M22 70A17 17 0 0 1 12 38A18 20 0 0 1 35 12A22 18 0 0 1 70 12A18 20 0 0 1 90 38A17 17 0 0 1 78 70A20 14 0 0 1 50 74A20 14 0 0 1 22 70Zel(20,87,5,6)el(9,96,3,4)
14 | Thought Callout 2 | | M22 70A17 17 0 0 1 12 38A18 20 0 0 1 35 12A22 18 0 0 1 70 12A18 20 0 0 1 90 38A17 17 0 0 1 78 70A20 14 0 0 1 50 74A20 14 0 0 1 22 70Zel(80,87,5,6)el(91,96,3,4)
15 | Line Callout 1 | | re(35,0,65,60);~M35 30H20L0 100
16 | Line Callout 2 | | re(0,0,65,60);~M65 30H80L100 100
17 | Underline Callout | | ~M0 100L25 70H100
18 | Side Bar Callout | | ~M20 0V100M20 50H0
19 | Bracket Callout | | ~M28 0H14V100H28M14 50H0
20 | Brace Callout | | ~M28 0Q14 0 14 14V38Q14 50 0 50Q14 50 14 62V86Q14 100 28 100
21 | Tag Callout | 1.5 .75 | M0 50L20 0H100V100H20Zho(18,50,4,8)
22 | Burst Callout | | st(12,.72)
23 | Flag Callout | 1.2 1.2 | re(0,0,6,100)M6 5H100L84 32L100 60H6Z
`,
  ba_grp_u: `
2 | Venn Diagram Shape | 1.4 1 | el(35.7,50,35.7,50);el(64.3,50,35.7,50)
3 | Pie Slice | | M0 0A100 100 0 0 1 100 100H0Z
4 | Pie Chart | | se(0,120,50,0)se(120,240,50,0)se(240,360,50,0)
5 | Ring Chart | | sg(3,50,28,0)
6 | Bar Chart | 1.4 1 | re(6,55,17,45)re(30,32,17,68)re(54,8,17,92)re(78,42,17,58);~M0 100H100
7 | Line Chart | 1.4 1 | ~M0 0V100H100M6 84L34 48L60 64L96 10
8 | Coordinate Axes | | ~M50 100V0M44 10L50 0L56 10M0 50H100M90 44L100 50L90 56
9 | Plus Sign | | M38 0H62V38H100V62H62V100H38V62H0V38H38Z
10 | Minus Sign | 1 .25 | re(0,0,100,100)
11 | Equals Sign | 1 .6 | re(0,0,100,36);=re(0,64,100,36)
`,
  process_u: `
2 | Chevron Step | | M0 0H82L100 50L82 100H0L18 50Z
5 | First Chevron Step | | M0 0H82L100 50L82 100H0Z
7 | Last Chevron Step | | M0 0H100V100H0L18 50Z
9 | Rounded Step | | rr(0,0,100,100,10,20)
11 | Box Step | | M0 0H90V34L100 50L90 66V100H0Z
13 | Circle Step | 1 1 | el(50,50,50,50)
15 | Circle Step with Pointer | 1.1 1 | M85.8 28.9L100 50L85.8 71.1A45 50 0 1 1 85.8 28.9Z
17 | Hexagon Step | 1.2 1 | M25 0H75L100 50L75 100H25L0 50Z
19 | Diamond Milestone | 1 1 | M50 0L100 50L50 100L0 50Z
21 | Arrow Step | | M0 18H78V0L100 50L78 100V82H0Z
61 | Titled Step | 1.5 1 | re(0,0,100,100);^re(0,0,100,28) | 1 1 0 0 100 28 Title; 1 1 0 28 100 72 Text
60 | Numbered Step | | re(0,0,100,100);^re(0,0,22,100) | 1 1 0 0 22 100 1; 1 1 22 0 78 100 Text
23 | Two-Step Process | 3 .75 | ch(2) | 2 1 8 0 88 100 Step 1/Step 2
25 | Three-Step Process | 4.5 .75 | ch(3) | 3 1 5 0 92 100 Step 1/Step 2/Step 3
27 | Four-Step Process | 6 .75 | ch(4) | 4 1 4 0 94 100 Step 1/Step 2/Step 3/Step 4
29 | Five-Step Process | 7.5 .75 | ch(5) | 5 1 3 0 95 100 Step 1/Step 2/Step 3/Step 4/Step 5
31 | Stepped Process | 4.5 2 | re(0,66,32,34)re(34,33,32,67)re(68,0,32,100) | 1 1 0 66 32 34 Step 1; 1 1 34 33 32 34 Step 2; 1 1 68 0 32 34 Step 3
33 | Descending Process | 4.5 2 | re(0,0,32,34)re(34,33,32,34)re(68,66,32,34);~M16 34V50H34M50 67V83H68 | 1 1 0 0 32 34 Step 1; 1 1 34 33 32 34 Step 2; 1 1 68 66 32 34 Step 3
35 | Linked Boxes | 4.5 .75 | re(0,0,26,100)re(37,0,26,100)re(74,0,26,100);~M26 50H37M63 50H74 | 1 1 0 0 26 100 Step 1; 1 1 37 0 26 100 Step 2; 1 1 74 0 26 100 Step 3
37 | Linked Circles | 4.5 1 | el(11.1,50,11.1,50)el(50,50,11.1,50)el(88.9,50,11.1,50);~M22.2 50H38.9M61.1 50H77.8 | 1 1 0 0 22 100 Step 1; 1 1 39 0 22 100 Step 2; 1 1 78 0 22 100 Step 3
39 | Alternating Process | 4.5 2 | re(0,0,24,40)re(25,60,24,40)re(51,0,24,40)re(76,60,24,40);~M0 50H100M12 40V50M37 50V60M63 40V50M88 50V60 | 1 1 0 0 24 40 Step 1; 1 1 25 60 24 40 Step 2; 1 1 51 0 24 40 Step 3; 1 1 76 60 24 40 Step 4
41 | Steps on an Arrow | 4.5 2 | M0 20H84V0L100 50L84 100V80H0Z;re(4,32,22,36)re(31,32,22,36)re(58,32,22,36) | 1 1 4 32 22 36 Step 1; 1 1 31 32 22 36 Step 2; 1 1 58 32 22 36 Step 3
43 | Input and Output | 4.5 1 | M0 20H20L26 50L20 80H0Zre(30,0,40,100)M74 20H94L100 50L94 80H74Z | 1 1 0 20 24 60 Input; 1 1 30 0 40 100 Process; 1 1 74 20 24 60 Output
45 | Branching Process | 3 2 | re(0,32,38,36)re(62,0,38,36)re(62,64,38,36);~M38 50H50M62 18H50V82H62 | 1 1 0 32 38 36 Start; 1 1 62 0 38 36 Option 1; 1 1 62 64 38 36 Option 2
47 | Merging Process | 3 2 | re(0,0,38,36)re(0,64,38,36)re(62,32,38,36);~M38 18H50V82H38M50 50H62 | 1 1 0 0 38 36 Input 1; 1 1 0 64 38 36 Input 2; 1 1 62 32 38 36 Result
49 | Feedback Process | 3 1.5 | re(0,0,38,50)re(62,0,38,50);~M38 25H62M57 20L62 25L57 30M81 50V85H19V50M16 60L19 50L22 60 | 1 1 0 0 38 50 Do; 1 1 62 0 38 50 Check
51 | Gear Step | 1 1 | ge(10)
53 | Interlocking Step | 1.2 1 | M0 0H84V36A11 14 0 1 1 84 64V100H0V64A11 14 0 1 0 0 36Z
55 | Ribbon Step | | M0 0H100L90 50L100 100H0L10 50Z
57 | Signpost Step | 1.2 1.2 | M0 0H80L100 25L80 50H0Z;=re(44,50,6,50)
59 | Step with Note | 1.5 1.2 | re(0,0,100,55);~M50 55V70M0 70H100 | 1 1 0 0 100 55 Step; 1 1 0 72 100 28 Note
`,
  cyclediag_u: `
2 | Circular Arrow | | aa(15,350,44,30)
5 | 4-Phase Circular Motion | | cy(4,44,28,9)
3 | 2-Phase Circular Motion | | cy(2,44,28,12)
4 | 3-Phase Circular Motion | | cy(3,44,28,10)
6 | 5-Phase Circular Motion | | cy(5,44,28,8)
7 | 6-Phase Circular Motion | | cy(6,44,28,7)
8 | 3-Segment Ring | | sg(3,50,28,3)
9 | 4-Segment Ring | | sg(4,50,28,3)
10 | 5-Segment Ring | | sg(5,50,28,3)
11 | 6-Segment Ring | | sg(6,50,28,3)
12 | 8-Segment Ring | | sg(8,50,28,3)
13 | 3-Slice Wheel | | sg(3,50,0,0)
14 | 4-Slice Wheel | | sg(4,50,0,0)
15 | 6-Slice Wheel | | sg(6,50,0,0)
16 | 3-Layer Target | | el(50,50,50,50);el(50,50,34,34);el(50,50,17,17)
17 | 4-Layer Target | | el(50,50,50,50);el(50,50,38,38);el(50,50,26,26);el(50,50,13,13)
18 | 5-Layer Target | | el(50,50,50,50);el(50,50,40,40);el(50,50,30,30);el(50,50,20,20);el(50,50,10,10)
19 | Hub with 4 Circles | | ~M50 30V20M70 50H80M50 70V80M30 50H20;el(50,50,20,20)el(50,10,10,10)el(90,50,10,10)el(50,90,10,10)el(10,50,10,10) | 1 1 32 40 36 20 Center; 1 1 41 4 18 12 1; 1 1 81 44 18 12 2; 1 1 41 84 18 12 3; 1 1 1 44 18 12 4
20 | Cycle with 4 Boxes | 3 3 | aa(25,65,42,37)aa(115,155,42,37)aa(205,245,42,37)aa(295,335,42,37);re(34,0,32,20)re(68,40,32,20)re(34,80,32,20)re(0,40,32,20) | 1 1 34 0 32 20 Step 1; 1 1 68 40 32 20 Step 2; 1 1 34 80 32 20 Step 3; 1 1 0 40 32 20 Step 4
21 | Cycle Ring | | el(50,50,50,50)ho(50,50,36,36)
`,
  pyramid_shapes_u: `
7 | Basic Pyramid | | py(4) | 1 1 35 8 30 17 1; 1 1 30 25 40 25 2; 1 1 20 50 60 25 3; 1 1 10 75 80 25 4
11 | Inverted Pyramid | | M0 0H100L87.5 25H12.5ZM12.5 25H87.5L75 50H25ZM25 50H75L62.5 75H37.5ZM37.5 75H62.5L50 100Z | 1 1 10 0 80 25 1; 1 1 20 25 60 25 2; 1 1 30 50 40 25 3; 1 1 35 75 30 17 4
8 | Layered Pyramid | | M50 0L66 32H34ZM33 34H67L83 66H17ZM16 68H84L100 100H0Z | 1 1 38 12 24 20 Top; 1 1 28 34 44 32 Middle; 1 1 16 68 68 32 Base
12 | Five-Layer Pyramid | | py(5) | 1 1 38 6 24 14 1; 1 1 32 20 36 20 2; 1 1 24 40 52 20 3; 1 1 16 60 68 20 4; 1 1 8 80 84 20 5
10 | Stepped Pyramid | | re(37.5,0,25,25)re(25,25,50,25)re(12.5,50,75,25)re(0,75,100,25) | 1 4 0 0 100 100 1/2/3/4
9 | Segmented Pyramid | | M50 0L75 50H25ZM25 50L50 100H0ZM25 50H75L50 100ZM75 50L100 100H50Z | 1 1 35 22 30 26 1; 1 1 12 70 26 28 2; 1 1 37 52 26 28 3; 1 1 62 70 26 28 4
13 | Solid Pyramid | | M55 0L59.3 33.3L36.7 28Z;=M55 0L70 26.7L59.3 33.3Z;M36.7 28L59.3 33.3L63.7 66.7L18.3 56Z;=M59.3 33.3L70 26.7L85 53.3L63.7 66.7Z;M18.3 56L63.7 66.7L68 100L0 84Z;=M63.7 66.7L85 53.3L100 80L68 100Z
15 | Inverted Cone | | M0 10A50 10 0 0 1 100 10L83.3 40A33.3 7 0 0 1 16.7 40ZM16.7 40A33.3 7 0 0 0 83.3 40L66.7 70A16.7 4 0 0 1 33.3 70ZM33.3 70A16.7 4 0 0 0 66.7 70L50 100Z;~M0 10A50 10 0 0 0 100 10 | 1 1 20 18 60 22 1; 1 1 30 46 40 24 2; 1 1 38 73 24 16 3
14 | Funnel | | M0 10A50 10 0 0 1 100 10L60 62V94A10 6 0 0 1 40 94V62Z;~M0 10A50 10 0 0 0 100 10
5 | Layered Funnel | | M0 0H100L85 30H15ZM16 32H84L69 62H31ZM32 64H68L62 76V100H38V76Z | 1 1 10 0 80 30 1; 1 1 22 32 56 30 2; 1 1 36 64 28 36 3
2 | Layer Label | 1.5 .5 | ~M0 50H30M30 0V100
`,
  matrixdiagramshapes_u: `
2 | SWOT 1 | | gr(2,2,0) | 2 2 0 0 100 100 Strengths/Weaknesses/Opportunities/Threats
5 | SWOT 2 | | gr(2,2,4) | 2 2 0 0 100 100 Strengths/Weaknesses/Opportunities/Threats
7 | SWOT 3 | | gr(2,2,4);^el(50,50,16,16) | 2 2 0 0 100 100 Strengths/Weaknesses/Opportunities/Threats; 1 1 36 42 28 16 SWOT
9 | SWOT 4 | 6 2 | gr(4,1,2);^re(0,0,23.5,25)re(25.5,0,23.5,25)re(51,0,23.5,25)re(76.5,0,23.5,25) | 4 1 0 0 100 25 Strengths/Weaknesses/Opportunities/Threats; 4 1 0 25 100 75 Text
11 | Boston Matrix | | re(10,0,45,45)re(55,0,45,45)re(10,45,45,45)re(55,45,45,45);~M3 97V0M0 5L3 0L6 5M3 97H100M95 94L100 97L95 100 | 2 2 10 0 90 90 Stars/Question Marks/Cash Cows/Dogs
13 | Two by Two Matrix | | gr(2,2,3) | 2 2 0 0 100 100 Text
15 | Three by Three Matrix | | gr(3,3,2) | 3 3 0 0 100 100 Text
17 | Four by Four Matrix | 4 4 | gr(4,4,2) | 4 4 0 0 100 100 Text
19 | Three by Two Matrix | 4.5 3 | gr(3,2,2) | 3 2 0 0 100 100 Text
21 | Titled Matrix | | re(0,15,50,42.5)re(50,15,50,42.5)re(0,57.5,50,42.5)re(50,57.5,50,42.5);^re(0,0,100,15) | 1 1 0 0 100 15 Title; 2 2 0 15 100 85 Text
23 | Matrix with Headings | | re(15,15,42.5,42.5)re(57.5,15,42.5,42.5)re(15,57.5,42.5,42.5)re(57.5,57.5,42.5,42.5);^re(15,0,42.5,15)re(57.5,0,42.5,15)re(0,15,15,42.5)re(0,57.5,15,42.5) | 2 1 15 0 85 15 Low/High; 1 2 0 15 15 85 High/Low; 2 2 15 15 85 85 Text
25 | Quadrant Axes | | ~M50 100V0M47 5L50 0L53 5M0 50H100M95 47L100 50L95 53 | 2 2 0 0 100 100 Text
27 | Circle Matrix | | se(270,360,50,0)se(0,90,50,0)se(180,270,50,0)se(90,180,50,0) | 2 2 15 15 70 70 Text
29 | Diamond Matrix | | M50 0L75 25L50 50L25 25ZM25 25L50 50L25 75L0 50ZM75 25L100 50L75 75L50 50ZM50 50L75 75L50 100L25 75Z | 1 1 35 15 30 20 Text; 1 1 10 40 30 20 Text; 1 1 60 40 30 20 Text; 1 1 35 65 30 20 Text
31 | Priority Matrix | | gr(2,2,0) | 2 2 0 0 100 100 Do/Schedule/Delegate/Drop
`,
  venndiag_u: `
22 | Venn Diagram Shape | | vd() | 1 1 4 35 30 30 A; 1 1 66 35 30 30 B
25 | Onion Diagram | 2 2 | el(50,50,50,50);el(50,62,38,38);el(50,74,26,26);el(50,86,14,14) | 1 1 30 5 40 14 4; 1 1 30 29 40 14 3; 1 1 30 53 40 14 2; 1 1 36 78 28 16 1
2 | Three Sets | 2 1.9 | el(50,31.6,30,31.6);el(30,68.4,30,31.6);el(70,68.4,30,31.6) | 1 1 35 8 30 20 A; 1 1 4 66 24 20 B; 1 1 72 66 24 20 C
5 | Four Sets | 2 2 | el(50,30,30,30);el(70,50,30,30);el(50,70,30,30);el(30,50,30,30) | 1 1 38 2 24 14 A; 1 1 82 43 16 14 B; 1 1 38 84 24 14 C; 1 1 2 43 16 14 D
18 | Union | | M50 4.2A35.7 50 0 1 1 50 95.8A35.7 50 0 1 1 50 4.2Z
7 | Intersection | | M50 4.2A35.7 50 0 0 1 50 95.8A35.7 50 0 0 1 50 4.2Z;~vd()
16 | Difference | | M50 4.2A35.7 50 0 1 0 50 95.8A35.7 50 0 0 1 50 4.2Z;~vd()
11 | Complement | | re(0,0,100,100)ho(50,50,25,35)
9 | Subset | 2 2 | el(50,50,50,50);el(50,68,26,26) | 1 1 30 10 40 20 A; 1 1 32 58 36 20 B
13 | Disjoint Sets | 4.2 2 | el(23.8,50,23.8,50)el(76.2,50,23.8,50) | 1 1 5 30 38 40 A; 1 1 57 30 38 40 B
15 | Three Sets in a Row | 4 2 | el(25,50,25,50);el(50,50,25,50);el(75,50,25,50) | 1 1 2 35 22 30 A; 1 1 39 35 22 30 B; 1 1 76 35 22 30 C
24 | Square Venn | 2 2 | re(0,0,64,64);re(36,36,64,64) | 1 1 4 8 28 24 A; 1 1 68 70 28 24 B
`,
  business_frameworks_u: `
2 | 5 Whys One | 2.5 3.5 | gr(1,5,3.75);~M50 17V20.75M50 37.75V41.5M50 58.5V62.25M50 79.25V83 | 1 1 0 0 100 17 Why 1; 1 1 0 20.75 100 17 Why 2; 1 1 0 41.5 100 17 Why 3; 1 1 0 62.25 100 17 Why 4; 1 1 0 83 100 17 Why 5
3 | 5 Whys Two | 5 3 | re(0,0,36,16);re(16,21,36,16);re(32,42,36,16);re(48,63,36,16);re(64,84,36,16);~M8 16V29H16M24 37V50H32M40 58V71H48M56 79V92H64 | 1 1 0 0 36 16 Why 1; 1 1 16 21 36 16 Why 2; 1 1 32 42 36 16 Why 3; 1 1 48 63 36 16 Why 4; 1 1 64 84 36 16 Why 5
4 | PESTLE Analysis | 7 2.5 | gr(6,1,2);^re(0,0,15,20)re(17,0,15,20)re(34,0,15,20)re(51,0,15,20)re(68,0,15,20)re(85,0,15,20) | 6 1 -1 0 102 20 Political/Economic/Social/Technological/Legal/Environmental; 6 1 -1 20 102 80 Text
5 | Value Chain | 6 3.5 | re(0,0,80,11)re(0,12,80,11)re(0,24,80,11)re(0,36,80,11);re(0,49,15.2,51)re(16.2,49,15.2,51)re(32.4,49,15.2,51)re(48.6,49,15.2,51)re(64.8,49,15.2,51);M82 0L100 50L82 100Z | 1 4 0 0 80 48 Infrastructure/Personnel/Technology/Procurement; 5 1 0 49 80.5 51 Inbound/Operations/Outbound/Marketing/Service; 1 1 82 40 14 20 Margin
6 | Business Model Canvas | 8 4.5 | re(0,0,19.2,66);re(20.2,0,19.2,32.5);=re(20.2,33.5,19.2,32.5);re(40.4,0,19.2,66);re(60.6,0,19.2,32.5);=re(60.6,33.5,19.2,32.5);re(80.8,0,19.2,66);re(0,67,49.5,33);=re(50.5,67,49.5,33) | 1 1 0 0 19.2 14 Partners; 1 1 20.2 0 19.2 14 Activities; 1 1 20.2 33.5 19.2 14 Resources; 1 1 40.4 0 19.2 14 Value; 1 1 60.6 0 19.2 14 Relationships; 1 1 60.6 33.5 19.2 14 Channels; 1 1 80.8 0 19.2 14 Customers; 1 1 0 67 49.5 12 Costs; 1 1 50.5 67 49.5 12 Revenue
7 | Porter's Five Forces One | 5 3.5 | re(35,38,30,24);re(35,0,30,22);re(35,78,30,22);re(0,38,24,24);re(76,38,24,24);~M50 22V38M47 33L50 38L53 33M50 78V62M47 67L50 62L53 67M24 50H35M31 46L35 50L31 54M76 50H65M69 46L65 50L69 54 | 1 1 35 38 30 24 Rivalry; 1 1 35 0 30 22 New Entrants; 1 1 35 78 30 22 Substitutes; 1 1 0 38 24 24 Suppliers; 1 1 76 38 24 24 Buyers
8 | Porter's Five Forces Two | 3.5 3.5 | el(50,50,17,17);el(50,15,15,15);el(85,50,15,15);el(50,85,15,15);el(15,50,15,15) | 1 1 35 42 30 16 Rivalry; 1 1 35 7 30 16 New Entrants; 1 1 70 42 30 16 Buyers; 1 1 35 77 30 16 Substitutes; 1 1 0 42 30 16 Suppliers
9 | Growth Matrix | 4 3 | gr(2,2,2) | 2 2 0 0 100 100 Market Penetration/Product Development/Market Development/Diversification
10 | Balanced Scorecard | 4 3 | gr(2,2,3);^el(50,50,15,20) | 2 2 0 0 100 100 Finances/Customers/Processes/Learning; 1 1 35 42 30 16 Vision
11 | Marketing Mix | 5 1.5 | gr(4,1,2) | 4 1 -1 0 102 100 Product/Price/Place/Promotion
12 | Stakeholder Matrix | 4 3 | gr(2,2,2) | 2 2 0 0 100 100 Keep Satisfied/Manage Closely/Observe/Keep Informed
`,
}
