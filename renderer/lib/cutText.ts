export { cutText } from '../../shared/cutText.ts';
