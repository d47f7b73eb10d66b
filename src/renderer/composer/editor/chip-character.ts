/**
 * A chip is one placeholder character in the document, drawn as a widget. The caret, selection and deletion therefore
 * treat it as one unit. Deleting the character records the chip in the undo history.
 */
export const CHIP_CHARACTER = '\uFFFC';
