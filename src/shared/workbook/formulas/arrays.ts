interface Origin {
  row: number;
  column: number;
}

/** The values of a range or an array constant. */
export interface Matrix extends Array<unknown[]> {
  /** Where the values come from, which decides what a formula sees that may have only one of them. */
  origin?: Origin;
}

export const isMatrix = (value: unknown): value is Matrix => Array.isArray(value) && Array.isArray(value[0]);

export function withOrigin(matrix: Matrix, origin: Origin | undefined): Matrix {
  matrix.origin = origin;
  return matrix;
}

/**
 * Applies `operate` to the elements at the same place. A single value, row or column is used again for all others, and
 * `missing` stands for what one of the arrays doesn't have.
 */
export function broadcast(values: unknown[], missing: unknown, operate: (...elements: unknown[]) => unknown): unknown {
  if (!values.some(isMatrix)) return operate(...values.map((value) => (Array.isArray(value) ? null : value)));
  const matrices = values.map((value): Matrix => (isMatrix(value) ? value : [[value]]));
  const height = Math.max(...matrices.map((matrix) => matrix.length));
  const width = Math.max(...matrices.map((matrix) => matrix[0]!.length));
  const elementOf = (matrix: Matrix, y: number, x: number): unknown => {
    const row = matrix.length === 1 ? matrix[0]! : matrix[y];
    if (!row) return missing;
    return row.length === 1 ? row[0] : x < row.length ? row[x] : missing;
  };
  const result = Array.from({ length: height }, (_row, y) =>
    Array.from({ length: width }, (_cell, x) => operate(...matrices.map((matrix) => elementOf(matrix, y, x)))),
  );
  return withOrigin(
    result,
    values
      .filter(isMatrix)
      .map(({ origin }) => origin)
      .find(Boolean),
  );
}

/** Returns the element in the formula's own row or column. Undefined if there is none. */
export function intersect(matrix: Matrix, formula: Origin): unknown {
  const { origin } = matrix;
  if (!origin || (matrix.length === 1 && matrix[0]!.length === 1)) return matrix[0]![0];
  if (matrix[0]!.length === 1) return matrix[formula.row - origin.row]?.[0];
  return matrix.length === 1 ? matrix[0]![formula.column - origin.column] : undefined;
}
