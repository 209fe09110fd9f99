import { Ellipsis, type LucideIcon } from 'lucide-react';
import { type MouseEvent, type ReactNode, useId, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { DropdownMenu, DropdownMenuContent } from '../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';

interface MenuButtonProps {
  label: string;
  icon?: LucideIcon;
  className?: string;
  disabled?: boolean;
  /** The entries of the menu. */
  children: ReactNode;
}

/** The menu is only made when it is wanted: the sidebar shows dozens of these buttons at once. */
export function MenuButton({
  label,
  icon: Icon = Ellipsis,
  className,
  disabled,
  children,
}: MenuButtonProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState<boolean>();
  const open = ({ detail: clicks }: MouseEvent) => {
    // What is open from the beginning does not fade in.
    flushSync(() => setOpen(false));
    flushSync(() => setOpen(true));
    // Whoever came by keyboard goes on from the first entry.
    if (clicks === 0) menu.current?.querySelector<HTMLElement>('[role="menuitem"]')?.focus();
  };
  return (
    <>
      <IconButton
        ref={button}
        id={id}
        size="sm"
        label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen ?? false}
        className={className}
        disabled={disabled}
        onClick={open}
      >
        <Icon aria-hidden />
      </IconButton>
      {isOpen !== undefined && (
        <DropdownMenu
          open={isOpen}
          onOpenChange={(isWanted) => setOpen(isWanted)}
          onOpenChangeComplete={(isShown) => setOpen(isShown || undefined)}
        >
          <DropdownMenuContent
            ref={menu}
            aria-labelledby={id}
            anchor={button}
            side="right"
            align="start"
            className="max-w-72"
          >
            {children}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </>
  );
}
