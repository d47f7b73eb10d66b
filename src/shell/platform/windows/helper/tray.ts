/*
 * Runs the tray icon on a thread that handles window messages until the input closes. Lines from
 * standard input arrive as INPUT messages and become commands for the balloons, the taskbar or the
 * shutdown question. Clicks on the icon, its menu or a balloon go out as lines on standard output.
 * Two timers on the same window retry the icon and move on from a balloon.
 */
import { writeSync } from 'node:fs';
import { errorMessage } from '#shared/lib/errors';
import { UNSAVED_CHANGES } from '../../presence.ts';
import { shareForeground } from '../native/foreground.ts';
import { chooseFromMenu } from '../native/menu.ts';
import {
  CLOSE,
  INPUT,
  SESSION_ENDS,
  TIMER,
  TRAY,
  createMessageWindow,
  endMessages,
  runMessages,
  setTimer,
  stopTimer,
  taskbarCreated,
} from '../native/message-window.ts';
import { hearOfSessionEndFirst, setShutdownBlockReason } from '../native/session-end.ts';
import { flashButton, setWindowIdentity } from '../native/taskbar.ts';
import { TRAY_EVENTS, TrayIcon } from '../native/tray-icon.ts';
import { listMainWindows } from '../native/windows.ts';
import { Balloons } from './balloons.ts';
import { readInput } from './input.ts';
import type { TrayCommand, TrayOptions } from './protocol.ts';

/** Windows doesn't always tell when a balloon has gone. */
const MAX_BALLOON_MS = 15_000;
const ICON_RETRY_MS = 3000;
const [BALLOON_TIMER, ICON_TIMER] = [1, 2];

/** Shows the tray icon until standard input ends. Writes the lines that `handlePresenceEvent` reads. */
export function runTray(options: TrayOptions): void {
  const report = (line: string) => writeSync(1, `${line}\n`);
  /** The click gives this process the right to the foreground, which the browser needs. */
  const reportClick = (line: string) => {
    shareForeground();
    report(line);
  };
  // Also runs when the taskbar is created anew, so "ready" may be reported more than once.
  const showIcon = () => {
    // While the user signs in, the taskbar may be missing, or too busy to answer.
    if (!icon.show()) return setTimer(window, ICON_TIMER, ICON_RETRY_MS);
    stopTimer(window, ICON_TIMER);
    report('ready');
  };
  let asksBeforeShutdown = false;
  // The timer must stop first: next() may show another balloon, which sets it again, and stopping
  // it afterwards would cancel that.
  const showNextBalloon = () => {
    stopTimer(window, BALLOON_TIMER);
    balloons.next();
  };

  function execute(command: TrayCommand): void {
    if ('notify' in command) return balloons.add(command.notify);
    if ('clear' in command) return balloons.clear();
    if ('askBeforeShutdown' in command) {
      asksBeforeShutdown = command.askBeforeShutdown;
      return setShutdownBlockReason(window, asksBeforeShutdown ? UNSAVED_CHANGES : undefined);
    }
    // The commands left both name a process. One without a main window is ignored.
    const mainWindow = listMainWindows().get('flash' in command ? command.flash : command.identify);
    if (!mainWindow) return;
    if ('flash' in command) flashButton(mainWindow);
    else setWindowIdentity(mainWindow, options);
  }

  function handleTray(place: number, event: number): void {
    switch (event & 0xffff) {
      case TRAY_EVENTS.select:
      case TRAY_EVENTS.keySelect:
        return reportClick('tray');
      case TRAY_EVENTS.contextMenu: {
        // The place packs two signed 16-bit coordinates, x in the lower half. 0x0064FFF6 gives x =
        // -10 and y = 100; without the shifts' sign, a screen left of the main one would be
        // missed.
        const chosen = chooseFromMenu(window, options.menu, (place << 16) >> 16, place >> 16);
        if (chosen !== undefined) reportClick(`menu ${chosen}`);
        return;
      }
      case TRAY_EVENTS.balloonClicked:
        // The key must be reported before the next balloon is shown, as that replaces it.
        reportClick(`notification ${balloons.clickKey}`);
        return showNextBalloon();
      case TRAY_EVENTS.balloonHidden:
      case TRAY_EVENTS.balloonTimedOut:
        return showNextBalloon();
    }
  }

  // The handlers use the icon, the balloons and the input reader that are set below, so the
  // message loop starts only after them.
  const window = createMessageWindow(
    'PelvoDevuTray',
    // Windows names it when it asks before a shutdown.
    options.name,
    {
      [TRAY]: handleTray,
      [INPUT]: () => takeLines().forEach((line) => execute(JSON.parse(line) as TrayCommand)),
      [TIMER]: (id) => (id === ICON_TIMER ? showIcon() : showNextBalloon()),
      [taskbarCreated()]: showIcon,
      // 0 refuses it.
      [SESSION_ENDS]: () => (asksBeforeShutdown ? 0 : 1),
      [CLOSE]: endMessages,
    },
    (error) => writeSync(2, `${errorMessage(error)}\n`),
  );
  hearOfSessionEndFirst();
  const icon = new TrayIcon({ ...options, window, message: TRAY });
  const balloons = new Balloons((texts) => {
    icon.showBalloon(texts);
    setTimer(window, BALLOON_TIMER, MAX_BALLOON_MS);
  });
  const takeLines = readInput(window);
  showIcon();
  // Blocks until CLOSE ends the loop; only then is the icon removed.
  runMessages();
  icon.remove();
}
