import { useMemo } from 'react';
import { useNavigate } from 'react-router';
import { createSetView, type SetView } from '../../agent/views.ts';

export function useSetView(): SetView {
  const navigate = useNavigate();
  return useMemo(
    () => createSetView((route, options) => void navigate(route, options)),
    [navigate],
  );
}
