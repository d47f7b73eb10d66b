interface NamedFile {
  name?: string;
  path?: string;
  /** The path, in a message. */
  url?: string;
}

/** The folders in a web address, or in that of a drive file, mean nothing to anybody. */
function partsOf({ name = '', path, url }: NamedFile): string[] {
  const place = path ?? url ?? '';
  return place.includes('://') ? [name] : place.split(/[\\/]/);
}

/** The file's name, behind as many of its folders as tell it from the other files. Many may be called "index.ts". */
export function distinctName(file: NamedFile, files: readonly NamedFile[]): string {
  const { name = '' } = file;
  const parts = partsOf(file);
  const others = files.map(partsOf).filter((other) => other.join('/') !== parts.join('/'));
  for (let count = 1; count <= parts.length && parts.at(-1) === name; count += 1) {
    const ending = parts.slice(-count).join('/');
    if (others.every((other) => other.slice(-count).join('/') !== ending)) return ending;
  }
  return name;
}
