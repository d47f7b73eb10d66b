import { isNetworkPath } from '#shared/files/preview-paths';

/** A list that is kept in the signed-in user's folder. */
interface ShareList {
  readonly state: readonly string[];
  note(edit: (known: readonly string[]) => readonly string[]): void;
}

/** The network shares that hold a folder or a file which the user has chosen, such as "nas/home". */
let chosenShares: ShareList = {
  state: [],
  note(edit) {
    chosenShares = { ...chosenShares, state: edit(chosenShares.state) };
  },
};

/** Call it at each sign-in. A draft or an answer may name a file on a share that was chosen long ago. */
export function keepChosenShares(list: ShareList): void {
  chosenShares = list;
}

/** Call it with each folder and file that the user has chosen. */
export function noteChosenPath(path: string): void {
  const share = shareOf(path);
  if (share) chosenShares.note((known) => (known.includes(share) ? known : [...known, share]));
}

/**
 * Whether the path is on a network share that the user hasn't chosen. Don't access it then: Windows would send the user's
 * credentials to its host. A share that they have chosen is like a drive.
 */
export function isForeignShare(path: string): boolean {
  return isNetworkPath(path) && !chosenShares.state.includes(shareOf(path) ?? '');
}

/** Returns undefined for a path on a drive, also if it is written as "\\?\C:\". */
function shareOf(path: string): string | undefined {
  const [, host, name] = /^[\\/]{2}(?![?.][\\/])([^\\/]+)[\\/]+([^\\/]+)/.exec(path) ?? [];
  return host && `${host}/${name}`.toLowerCase();
}
