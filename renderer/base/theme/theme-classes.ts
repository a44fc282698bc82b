/**
 * Named lists of style classes for the surfaces, texts and borders of every screen. A member that
 * colours a border doesn't set its width, so add `border`: `class="border {theme.cardBg}"`.
 *
 * Light, dark and OLED need no lists of their own: the tokens behind the classes follow the mode.
 */
export interface ThemeClasses {
  readonly modalBg: string;
  /** The content area, beside the navigation. */
  readonly mainBg: string;
  /** A card that can be pressed. */
  readonly cardBg: string;
  /** A card that can't be pressed. */
  readonly cardBgStatic: string;
  readonly inputBg: string;
  readonly borderColor: string;
  readonly inputText: string;
  /** The hover background of plain buttons and rows. */
  readonly buttonHover: string;
  readonly buttonSecondary: string;
  readonly accentFocusRing: string;
  /** Blocks that stand for content while it loads. */
  readonly skeletonBg: string;
  /** Behind pictures that are not there yet. */
  readonly placeholderBg: string;
  /** The line under a row of tabs. */
  readonly tabBorderBg: string;
  /** The whole window. */
  readonly body: string;
  /** The navigation of both layouts. */
  readonly sidebar: string;
  /** The right-hand panel of the modern layout. */
  readonly rightSidebar: string;
  readonly titleBar: string;
}

/** `translucent`: panels let the window's background through. */
export function buildThemeClasses({ translucent }: { translucent: boolean }): ThemeClasses {
  const panel = translucent ? 'bg-panel/85 backdrop-blur-2xl' : 'bg-panel';
  // For the content area and the navigation, which need no blur: the background behind them is soft
  // already. A blur would be drawn again with every step of a list that scrolls.
  const island = translucent ? 'bg-panel/85' : 'bg-panel';
  return {
    // Without a blur, texts behind the dialog would show through in light and OLED mode.
    modalBg: 'bg-modal light:backdrop-blur-xl oled:backdrop-blur-xl',
    mainBg: island,
    cardBg: 'bg-card border-line hover:bg-card-hover',
    cardBgStatic: 'bg-card border-line',
    inputBg: 'bg-field border-line-strong',
    borderColor: 'border-line',
    inputText: 'text-primary placeholder:text-muted',
    buttonHover: 'hover:bg-hover',
    buttonSecondary: 'text-primary bg-control hover:bg-control-hover',
    accentFocusRing:
      'focus:outline-none focus:border-accent focus:ring-3 focus:ring-accent/40 light:focus:ring-accent/30',
    skeletonBg: 'bg-skeleton',
    placeholderBg: 'bg-skeleton',
    tabBorderBg: 'bg-line',
    body: 'bg-app text-primary',
    sidebar: `${island} border-line`,
    rightSidebar: `${panel} border-line`,
    titleBar: translucent ? 'bg-app/85 backdrop-blur-xl' : 'bg-app',
  };
}
