export interface ScreenPoint {
  x: number;
  y: number;
}

/** In the coordinates of the pointer: points on macOS, pixels elsewhere. */
export interface Area extends ScreenPoint {
  width: number;
  height: number;
}

export type MouseButton = 'left' | 'middle' | 'right';
export type Direction = 'up' | 'down' | 'left' | 'right';

/** How a system plays mouse and keyboard. What is played is on its way when the call returns. */
export interface InputDriver {
  pointer(): Promise<ScreenPoint>;
  screenSize(): Promise<Pick<Area, 'width' | 'height'>>;
  movePointer(to: ScreenPoint): void;
  /** `count` is 2 for the second press of a double click. */
  button(button: MouseButton, down: boolean, count: number): void;
  scroll(direction: Direction, steps: number): void;
  /** A name of `key-names.pure`. Throws for a key that this keyboard lacks. */
  key(name: string, down: boolean): void;
  /** Types one character, whatever the keyboard's layout. */
  character(text: string): Promise<void>;
  /** Waits until the system has taken everything, and leaves the keyboard as it was. */
  finish(): Promise<void>;
}

export interface DesktopWindow {
  /** The system's number or handle of the window. */
  id: number;
  /** The application's name; empty where the system doesn't tell it. */
  owner: string;
  title: string;
  region: Area;
  /** It has the focus. */
  active: boolean;
  /** It is minimized or on another workspace; what lies at its place is something else. */
  hidden?: boolean;
}

/** What to do with a window; only what is given changes. */
export interface WindowChange extends Partial<Area> {
  minimized?: boolean;
  /** Bring it to the front and give it the keyboard. */
  focus?: true;
}

export interface WindowSystem {
  /** The windows that a person could see or bring back, on all displays, also the app's own and the system's. */
  list(): Promise<DesktopWindow[]>;
  change(window: DesktopWindow, change: WindowChange): Promise<void>;
}
