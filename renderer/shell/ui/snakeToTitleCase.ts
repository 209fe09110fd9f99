/**
 * Turns "open_FILE" into "Open File"; a double underscore leaves two spaces.
 */
export function snakeToTitleCase(text: string): string {
  return text
    .split('_')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ');
}
