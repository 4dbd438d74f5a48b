# Types $text into the window that is in front. For a character that isn't on the keyboard, xdotool borrows a key for
# a few milliseconds. Programs learn of that too late, and lose the character or take it for another. So each gets one
# of the free keys (some 18) before its piece of the text is typed, and programs get time to learn that, and to read
# the piece. Meanwhile another window may come up and get the rest. So every ten characters it is asked which one is
# in front.

text=${text//$'\r\n'/$'\n'}
typed=0
in_front() { xdotool getactivewindow 2>/dev/null || true; }
front=$(in_front)

stay() {
  [[ "$(in_front)" = "$front" ]] && return
  printf %s "${text:0:typed}"
  exit $left_window
}

if [[ $text = *[![:ascii:]]* ]]; then
  # Also those that an earlier run still had when it was killed.
  free=($(xmodmap -pke | awk 'NF == 3 || $4 ~ /^U[0-9A-F]+$/ && $4 == $5 { print $2 }'))
  # After a stop nothing may go on typing, nor lend keys that have just been freed. What runs has few characters left;
  # killed, it would leave a key or Shift held down.
  trap 'trap "" TERM; for _ in {1..20}; do pgrep -P $$ >/dev/null || break; sleep 0.1; done
    printf "keycode %d =\n" "${free[@]}" | xmodmap -' EXIT
fi

declare -A lent
piece=

type_piece() {
  while [ "$piece" ]; do
    stay
    xdotool type "$@" -- "${piece:0:10}"
    ((typed += ${#piece} < 10 ? ${#piece} : 10))
    piece=${piece:10}
  done
}

send() {
  if [ ${#lent[@]} = 0 ]; then
    type_piece
  else
    for char in "${!lent[@]}"; do
      printf 'keycode %d = U%04X U%04X\n' "${lent[$char]}" "'$char" "'$char"
    done | xmodmap -
    sleep 0.4
    type_piece --delay 30
    sleep 0.4
  fi
  lent=()
}

for ((at = 0; at < ${#text}; at++)); do
  char=${text:at:1}
  if [ "$char" = $'\n' ]; then
    send
    stay
    xdotool key Return
    typed=$((typed + 1))
    continue
  fi
  if [[ $char != [[:ascii:]] && ! ${lent[$char]} ]]; then
    [ ${#lent[@]} -lt ${#free[@]} ] || send
    lent[$char]=${free[${#lent[@]}]}
  fi
  piece+=$char
done
send
