/** The product's mark, drawn as on its icon. */
export function Mark() {
  // The viewBox matches the rounded square exactly, from 24 to 488 both ways, so the mark has no
  // margin of its own. Order matters: the two short thick strokes come after the stems and cover
  // their tips, which end near (146, 172) and (258, 230). Colours are fixed here, except for the
  // ground, which is left to its class.
  return (
    <svg class="mark" viewBox="24 24 464 464" aria-hidden="true">
      <rect class="mark-ground" x="24" y="24" width="464" height="464" rx="104" />
      <circle cx="352" cy="164" r="62" fill="#f4e6b8" />
      <g fill="none" stroke-linecap="round">
        <path d="M168 420c2-96-4-168-22-248" stroke="#e7f3ec" stroke-width="18" />
        <path d="M232 420c0-76 8-130 26-190" stroke="#b9dccf" stroke-width="18" />
        <path d="M142 150l10 56M262 224l-13 50" stroke="#e0a458" stroke-width="32" />
        <path d="M92 420h328M300 380h92" stroke="#e7f3ec" stroke-width="18" />
      </g>
    </svg>
  );
}

/** The marsh that the product is named after: in the morning, and with the dark theme at night. */
export function Scene() {
  // The slice setting fills the box and crops the rest, keeping the bottom edge and the horizontal
  // centre. In a box of 400 by 600 the scale stays 1 and the top 220 units are cut. Later shapes
  // cover earlier ones: the hills reach down to 634 and 652, and the water drawn from 618 hides
  // their lower edges. The gradient ids count for the whole document, so they must stay unique on
  // the page.
  return (
    <svg class="scene" viewBox="0 0 400 820" preserveAspectRatio="xMidYMax slice" aria-hidden="true">
      <defs>
        <linearGradient id="sky" x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" class="sky-high" />
          <stop offset="1" class="sky-low" />
        </linearGradient>
        <linearGradient id="water" x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" class="water-far" />
          <stop offset="1" class="water-near" />
        </linearGradient>
      </defs>
      <rect width="400" height="820" fill="url(#sky)" />
      <g class="stars">
        <circle cx="58" cy="374" r="1.4" />
        <circle cx="122" cy="436" r="1" />
        <circle cx="196" cy="388" r="1.2" />
        <circle cx="348" cy="362" r="1.3" />
        <circle cx="370" cy="474" r="1" />
        <circle cx="30" cy="496" r="1.1" />
      </g>
      <circle class="glow" cx="286" cy="470" r="76" />
      <circle class="light" cx="286" cy="470" r="42" />
      <path class="hill-far" d="M0 560c60-34 110-40 168-24s96 24 232-22v120H0z" />
      <path class="hill-near" d="M0 596c90-30 150-14 214-4s120 2 186-20v80H0z" />
      <rect y="618" width="400" height="202" fill="url(#water)" />
      <g class="ripples">
        <path d="M252 642h70M236 660h106M262 678h52M228 702h84M60 676h64M96 712h92M288 742h76M150 762h60" />
      </g>
      <g class="reeds-far">
        <path d="M318 820c2-70 8-118 22-160M352 820c0-56-4-92-14-128M384 820c0-74 4-110 14-150" />
      </g>
      <g class="reeds">
        <path d="M52 820c4-112 0-190-20-282M92 820c0-96 8-160 28-228M24 820c0-70-6-116-22-164M130 820c2-58 10-92 28-128" />
      </g>
      <g class="cattails">
        <path d="M27 512l8 40M127 566l-11 38" />
      </g>
    </svg>
  );
}
