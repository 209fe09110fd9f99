/** Where Chinese is typed, "9：30" and "１２" come out as easily as "9:30" and "12". */
export const inPlainWidth = (text: string): string =>
  text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));
