type Names = (string | undefined)[];

/**
 * Returns each category's name after those of its groups, such as "2026 一季度". The levels come outermost first, and
 * name a group only at its first category.
 */
export function groupedNames(levels: Names[]): Names {
  const count = Math.max(0, ...levels.map((names) => names.length));
  let open: Names = [];
  return Array.from({ length: count }, (_, index) => {
    const begun = levels.findIndex((names) => names[index]);
    if (begun < 0) return undefined;
    open = [...open.slice(0, begun), ...levels.slice(begun).map((names) => names[index])];
    return open.filter(Boolean).join(' ');
  });
}
