# Runs an agent's command line, `$1`, after the user's login files.

# Here, so that the secrets which those files export go too.
() {
  local name
  for name in $(/usr/bin/env | LC_ALL=C /usr/bin/sed -nE 's/^([A-Za-z_][A-Za-z0-9_]*)=.*/\1/p'); do
    case $name:u in (*KEY*|*TOKEN*|*SECRET*|*PASSWORD*|*CREDENTIAL*) unset $name;; esac
  done
}

# Models put `echo =====` between two outputs: with `equals`, that ends the line there, what came before it being done.
setopt no_equals

# Whether this `mv` or `cp` may replace what the user has nowhere else: photos are moved into a folder that has others
# of the same names, or named by a time that two of them share. Any other takes the place of what is there:
# `cp new.conf conf/; restart` must not run with the old one.
function may_lose_files {
  local program=$1 from=$@[-2] to=$@[-1]
  if [[ -d $to ]]; then
    [[ $program = mv || ${to:A}/ = $HOME:A/(Pictures|Movies|Music)/* ]]
  elif [[ $program = mv && -f $to && ! $from -ef $to ]]; then
    local older_than_ten_minutes=($from(Nmm+10))
    [[ -n $older_than_ten_minutes && ${(L)from:e} = (jpg|jpeg|heic|png|gif|mov|mp4|m4a|mp3|pdf|docx|xlsx|pptx) ]]
  else
    return 1
  fi
}

# What is there then stays, and `-i` names it. The Mac's `mv` counts that as a success, after which `&& rm -r` would
# remove the photos: whether the "n" was read tells that it asked.
function mv cp {
  # The line may have begun with `emulate sh`, in which all of this means something else.
  emulate -L zsh
  local insists=${(M)@:#-*f*}
  if [[ -n $insists ]] || ! may_lose_files $funcstack[1] "$@"; then
    command $funcstack[1] "$@"
    return
  fi
  {
    local code=0 REPLY
    command $funcstack[1] -i "$@" || code=$?
    read -r && return $code
    print -u2 '\n问到的这些没有移动或复制：那边已有同名的，没有覆盖。其余的不受影响。用户要覆盖，才加 -f。'
    return 1
  } < <(echo n)
}

eval "$1"
