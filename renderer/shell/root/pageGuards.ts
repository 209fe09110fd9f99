/**
 * Cancels file drags over the document unless their target lies inside an element marked as a drop
 * zone; one abort signal ties the listeners together, so the returned function removes them all at
 * once.
 */
function isInDropZone(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-drop-zone="true"]') !== null;
}

function refuse(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

function refuseOutsideDropZones(event: DragEvent): void {
  if (!isInDropZone(event.target)) refuse(event);
}

/** A file dropped beside the places that take files must not replace the page. */
export function guardPage(): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener('dragenter', refuseOutsideDropZones, { signal });
  document.addEventListener('dragleave', refuseOutsideDropZones, { signal });
  document.addEventListener('drop', refuseOutsideDropZones, { signal });
  // This one refuses inside drop zones too, since a cancelled dragover is what lets an element
  // receive the drop.
  document.addEventListener('dragover', refuse, { signal });
  return () => listening.abort();
}
