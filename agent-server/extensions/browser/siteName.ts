/**
 * What a question calls the site of an address. A page that another one has made belongs to the site of
 * that one, and a file is a site of its own.
 */
export const siteName = (address: string): string =>
  URL.parse(URL.parse(address)?.origin ?? '')?.host || address.replace(/#.*/s, '');
